import { memo, useEffect, useState, type Dispatch, type SetStateAction } from 'react';
import { List, Plus, Search, Table2 } from 'lucide-react';
import type { BacklogPage, FilterOption } from '../../api/backlog.js';
import { Button } from '../../kit/button.js';
import { Segmented } from '../../kit/segmented.js';
import { Select } from '../../kit/select.js';
import { TextField } from '../../kit/text-field.js';
import { PRIORITY_OPTIONS } from '../../api/task-fields.js';
import { QUICK_FILTERS, type BacklogFilters, type ChosenValues } from './backlog-query.js';
import { MultiSelectFilter } from './MultiSelectFilter.js';
import { GROUP_BY_OPTIONS, type GroupBy } from './task-groups.js';
import type { TaskListMode } from './task-list-mode.js';

const SEARCH_DELAY_MS = 300;

interface SearchBoxProps {
  search: string;
  onSearch: (search: string) => void;
  placeholder: string;
}

/** Searches once the typing pauses. */
function SearchBox({ search, onSearch, placeholder }: SearchBoxProps) {
  const [text, setText] = useState(search);
  /** What the box itself has searched for last. Anything else came from outside, and only that may replace what is typed. */
  const [sent, setSent] = useState(search);
  if (search !== sent) {
    setSent(search);
    setText(search);
  }
  useEffect(() => {
    if (text === search) return;
    const timer = setTimeout(() => {
      setSent(text);
      onSearch(text);
    }, SEARCH_DELAY_MS);
    return () => clearTimeout(timer);
  }, [text, search, onSearch]);
  return (
    <TextField
      icon={<Search />}
      aria-label="Search tasks"
      placeholder={placeholder}
      value={text}
      onChange={event => setText(event.target.value)}
      className="max-w-56 min-w-28 flex-1"
    />
  );
}

const NO_OPTIONS: readonly FilterOption[] = [];

export interface TaskToolbarProps {
  view: TaskListMode;
  onView: (view: TaskListMode) => void;
  filters: BacklogFilters;
  onFilters: Dispatch<SetStateAction<BacklogFilters>>;
  groupBy: GroupBy;
  onGroupBy: (groupBy: GroupBy) => void;
  hideClosed: boolean;
  onHideClosed: Dispatch<SetStateAction<boolean>>;
  filterOptions: BacklogPage['filterOptions'] | undefined;
  taskCount: number;
  loading: boolean;
  onNewTask: () => void;
}

export const TaskToolbar = memo((props: TaskToolbarProps) => {
  const { view, onView, filters, onFilters, groupBy, onGroupBy, hideClosed, onHideClosed } = props;
  const { filterOptions, taskCount, loading, onNewTask } = props;
  const [search] = useState(() => (text: string) => onFilters(now => ({ ...now, search: text })));
  const filter = (label: string, field: keyof ChosenValues, options: readonly FilterOption[] = NO_OPTIONS) => (
    <MultiSelectFilter
      label={label}
      options={options}
      chosen={filters[field]}
      onChange={chosen => onFilters(now => ({ ...now, [field]: chosen }))}
    />
  );
  return (
    <div role="toolbar" aria-label="Tasks" className="flex flex-none flex-wrap items-center gap-x-1 gap-y-1.5 border-b px-3 py-2">
      <Segmented
        aria-label="View"
        className="@max-lg:[&_span]:hidden"
        value={view}
        onChange={onView}
        options={[
          { value: 'list', label: 'List', name: 'List view', icon: <List /> },
          { value: 'spreadsheet', label: 'Spreadsheet', name: 'Spreadsheet view', icon: <Table2 /> },
        ]}
      />
      <Select
        aria-label="Quick filter"
        className="w-33"
        value={filters.quick}
        onChange={quick => onFilters(now => ({ ...now, quick: quick as BacklogFilters['quick'] }))}
        options={QUICK_FILTERS}
      />
      <SearchBox
        search={filters.search}
        onSearch={search}
        placeholder={loading ? 'Search tasks' : `Search ${taskCount} ${taskCount === 1 ? 'task' : 'tasks'}`}
      />
      {filter('Status', 'status', filterOptions?.status)}
      {filter('Assignee', 'assignee', filterOptions?.assignee)}
      {filter('Priority', 'priority', PRIORITY_OPTIONS)}
      {filter('Type', 'task_type', filterOptions?.task_type)}
      <Select
        aria-label="Group by"
        prefix="Group by"
        className="w-42"
        value={groupBy}
        onChange={next => onGroupBy(next as GroupBy)}
        options={GROUP_BY_OPTIONS}
      />
      <Button kind="quiet" aria-pressed={hideClosed} onClick={() => onHideClosed(now => !now)}>
        Hide closed
      </Button>
      <Button kind="primary" icon={<Plus />} onClick={onNewTask} className="ml-auto">
        New task
      </Button>
    </div>
  );
});
