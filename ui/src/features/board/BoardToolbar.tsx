import { Search, SquareKanban } from 'lucide-react';
import type { FilterOption } from '../../api/backlog.js';
import type { Sprint } from '../../api/tasks.js';
import { Button } from '../../kit/button.js';
import { Combobox } from '../../kit/combobox.js';
import { Select } from '../../kit/select.js';
import { TextField } from '../../kit/text-field.js';
import { ALL, type BoardFilters } from './board-page.js';

export interface BoardToolbarProps {
  /** With the search as it is typed. */
  filters: BoardFilters;
  onChange: (change: Partial<BoardFilters>) => void;
  sprints: readonly Sprint[];
  assignees: readonly FilterOption[];
  /** "26 tasks · 75 pts" */
  totals: string;
}

export function BoardToolbar({ filters, onChange, sprints, assignees, totals }: BoardToolbarProps) {
  const sprintOptions = [
    { value: ALL, label: 'All sprints' },
    ...sprints.map(({ id, title }) => ({ value: String(id), label: title })),
  ];
  const assigneeOptions = [
    { value: ALL, label: 'All assignees' },
    ...assignees.map(({ value, label }) => ({ value: String(value), label })),
  ];
  return (
    <div role="toolbar" aria-label="Board" className="flex flex-none flex-wrap items-center gap-x-2 gap-y-1.5 border-b px-3 py-2">
      <SquareKanban className="size-4 text-muted-foreground" />
      <Select
        aria-label="Sprint"
        placeholder="Sprint"
        title={sprintOptions.find(({ value }) => value === filters.sprint)?.label}
        className="max-w-52 min-w-34 flex-1"
        value={filters.sprint}
        onChange={sprint => onChange({ sprint })}
        options={sprintOptions}
      />
      <TextField
        icon={<Search />}
        aria-label="Search tasks"
        placeholder="Search tasks"
        className="max-w-44 min-w-30 flex-1"
        value={filters.search}
        onChange={event => onChange({ search: event.target.value })}
      />
      <Combobox
        aria-label="Assignee"
        placeholder="Assignee"
        searchPlaceholder="Search people"
        title={assigneeOptions.find(({ value }) => value === filters.assignee)?.label}
        className="max-w-36 min-w-24 flex-1"
        value={filters.assignee}
        onChange={assignee => onChange({ assignee })}
        options={assigneeOptions}
      />
      <Button kind="quiet" aria-pressed={filters.hideClosed} onClick={() => onChange({ hideClosed: !filters.hideClosed })}>
        Hide closed
      </Button>
      <span className="ml-auto text-muted-foreground tabular-nums">{totals}</span>
    </div>
  );
}
