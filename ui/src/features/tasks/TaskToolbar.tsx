/*
 * Draws the bar above the tasks, with the view, the filters, the search, the grouping and the
 * button for a new task. It keeps none of the choices itself: each control reads its value from
 * choices and reports a change through onChoose as an object with just the part that changed, and
 * the new value comes back as a prop. The search box is the exception, as it holds the typed text
 * until the user pauses. Two values then exist for a while, the typed and the applied one, and
 * SearchBox decides which of them wins.
 */
import { memo, useCallback, useEffect, useState } from 'react';
import { List, Plus, Table2 } from 'lucide-react';
import { counted } from '#contract/counted.js';
import type { BacklogPage } from '../../api/backlog.js';
import { PRIORITY_OPTIONS } from '../../api/task-fields.js';
import { Button } from '../../kit/button.js';
import { SearchField, searchInRow } from '../../kit/search-field.js';
import { Segmented } from '../../kit/segmented.js';
import { Select } from '../../kit/select.js';
import { ViewHeader } from '../../kit/view.js';
import { QUICK_FILTERS, type BacklogFilters, type ChosenValues } from './backlog-query.js';
import { MultiSelectFilter, type FilterChoice } from './MultiSelectFilter.js';
import { GROUP_BY_OPTIONS, type GroupBy } from './task-groups.js';
import type { BacklogChoices, Choose } from './use-backlog-choices.js';

/**
 * Counted from the last keystroke: with 'lo' typed at 0 ms and 'log' at 200 ms, one search for
 * 'log' goes out at 500 ms.
 */
const SEARCH_DELAY_MS = 300;

interface SearchBoxProps {
  /**
   * The search now in force, which lags behind the typed text.
   */
  search: string;
  onSearch: (search: string) => void;
  placeholder: string;
}

/** Searches once the user stops typing. */
function SearchBox({ search, onSearch, placeholder }: SearchBoxProps) {
  const [text, setText] = useState(search);
  /** The last search that this box sent. Only a different value, which came from outside, may replace what is typed. */
  const [sent, setSent] = useState(search);
  // Set during render, so React renders again at once and the old text is not shown first. Setting
  // sent as well makes the condition false on the next pass; without that it would loop. A search
  // changed from outside also wins over text that is still waiting, whose timer the effect then
  // clears.
  if (search !== sent) {
    setSent(search);
    setText(search);
  }
  useEffect(() => {
    // Nothing to send on mount, after a search has come back, or when the user has returned to the
    // applied text before the delay was over.
    if (text === search) return;
    const timer = setTimeout(() => {
      // Must go along with onSearch. If only the search changed, the check above would take it for
      // one from outside and put 'log' back over a newer 'logi'.
      setSent(text);
      onSearch(text);
    }, SEARCH_DELAY_MS);
    // Runs before each new timer and on unmount, so at most one timer is pending and text not yet
    // sent is dropped with the box.
    return () => clearTimeout(timer);
  }, [text, search, onSearch]);
  return <SearchField label="Search tasks" placeholder={placeholder} value={text} onChange={setText} className={searchInRow} />;
}

/**
 * One shared array, so a menu without options gets the same value on every render.
 */
const NO_OPTIONS: readonly FilterChoice[] = [];

const VIEWS = [
  { value: 'list', label: 'List', name: 'List view', icon: <List /> },
  { value: 'spreadsheet', label: 'Spreadsheet', name: 'Spreadsheet view', icon: <Table2 /> },
] as const;

export interface TaskToolbarProps {
  choices: BacklogChoices;
  onChoose: Choose;
  /**
   * While this is undefined, the menus for status, assignee and type have no options. Priority has
   * a fixed list and works at once.
   */
  filterOptions: BacklogPage['filterOptions'] | undefined;
  /** Null while the tasks load. */
  taskCount: number | null;
  /** Missing while the project is not known. */
  onNewTask: (() => void) | undefined;
}

/**
 * A render is skipped while all props are the same by identity, so the parent should pass stable
 * functions and objects.
 */
export const TaskToolbar = memo(({ choices, onChoose, filterOptions, taskCount, onNewTask }: TaskToolbarProps) => {
  const { view, filters, groupBy, hideClosed } = choices;
  // Has to stay the same function between renders: the effect in SearchBox depends on it, and a
  // new one would start the delay again.
  const onSearch = useCallback((search: string) => onChoose({ filters: { search } }), [onChoose]);

  // A plain function that returns an element, not a component. It sends one field, such as {
  // status: [3] }, so onChoose has to leave the other filters as they are.
  const filter = (label: string, field: keyof ChosenValues, options: readonly FilterChoice[] = NO_OPTIONS) => (
    <MultiSelectFilter
      label={label}
      options={options}
      chosen={filters[field]}
      onChange={chosen => onChoose({ filters: { [field]: chosen } })}
    />
  );
  return (
    <ViewHeader
      role="toolbar"
      aria-label="Tasks"
      className="gap-x-1.5!"
      actions={
        <Button kind="primary" folds icon={<Plus />} disabled={!onNewTask} onClick={onNewTask}>
          New task
        </Button>
      }
    >
      <Segmented aria-label="View" value={view} onChange={next => onChoose({ view: next })} options={VIEWS} />
      <Select
        aria-label="Quick filter"
        className="w-33"
        value={filters.quick}
        onChange={quick => onChoose({ filters: { quick: quick as BacklogFilters['quick'] } })}
        options={QUICK_FILTERS}
      />
      <SearchBox
        search={filters.search}
        onSearch={onSearch}
        placeholder={taskCount === null ? 'Search tasks' : `Search ${counted(taskCount, 'task')}`}
      />
      {filter('Status', 'status', filterOptions?.status)}
      {filter('Assignee', 'assignee', filterOptions?.assignee)}
      {filter('Priority', 'priority', PRIORITY_OPTIONS)}
      {filter('Type', 'task_type', filterOptions?.task_type)}
      <Select
        aria-label="Group by"
        prefix="Group by"
        className="w-40"
        value={groupBy}
        onChange={next => onChoose({ groupBy: next as GroupBy })}
        options={GROUP_BY_OPTIONS}
      />
      <Button kind="quiet" aria-pressed={hideClosed} onClick={() => onChoose({ hideClosed: !hideClosed })} className="px-2!">
        Hide closed
      </Button>
    </ViewHeader>
  );
});
