/*
 * Renders the controls for the board's filters and reports each change to the parent. It keeps no
 * state of its own, so a control shows a new value only once the parent has passed it back.
 */
import { SquareKanban } from 'lucide-react';
import type { FilterOption } from '../../api/backlog.js';
import type { Sprint } from '../../api/tasks.js';
import { Button } from '../../kit/button.js';
import { SearchField, searchInRow } from '../../kit/search-field.js';
import { Select } from '../../kit/select.js';
import { ViewHeader } from '../../kit/view.js';
import { ALL, type BoardFilters } from './board-page.js';

export interface BoardToolbarProps {
  /** The filters, with the search text exactly as typed. */
  filters: BoardFilters;
  /**
   * Receives only the field that changed, such as `{ hideClosed: true }`, so the caller must merge
   * it with the other filters.
   */
  onChange: (change: Partial<BoardFilters>) => void;
  sprints: readonly Sprint[];
  assignees: readonly FilterOption[];
  /** "26 tasks · 75 pts" */
  totals: string;
}

export function BoardToolbar({ filters, onChange, sprints, assignees, totals }: BoardToolbarProps) {
  // The filters hold ids as strings, so a sprint with id 12 gets the value "12". A number would
  // never equal `filters.sprint` in the search for the title below.
  const sprintOptions = [
    { value: ALL, label: 'All sprints' },
    ...sprints.map(({ id, title }) => ({ value: String(id), label: title })),
  ];
  // This list also supplies the tooltip with the full name. There is none while the chosen value
  // matches no option.
  const assigneeOptions = [
    { value: ALL, label: 'All assignees' },
    ...assignees.map(({ value, label }) => ({ value: String(value), label })),
  ];
  // The totals are hidden when the container is narrower than 400px.
  return (
    <ViewHeader role="toolbar" aria-label="Board" status={totals && <span className="@max-[400px]:hidden">{totals}</span>}>
      <SquareKanban className="text-muted-foreground" />
      <Select
        aria-label="Sprint"
        placeholder="Sprint"
        title={sprintOptions.find(({ value }) => value === filters.sprint)?.label}
        className="w-40"
        value={filters.sprint}
        onChange={sprint => onChange({ sprint })}
        options={sprintOptions}
      />
      <SearchField
        label="Search tasks"
        className={searchInRow}
        value={filters.search}
        onChange={search => onChange({ search })}
      />
      <Select
        aria-label="Assignee"
        placeholder="Assignee"
        title={assigneeOptions.find(({ value }) => value === filters.assignee)?.label}
        className="w-32"
        value={filters.assignee}
        onChange={assignee => onChange({ assignee })}
        options={assigneeOptions}
      />
      <Button kind="quiet" aria-pressed={filters.hideClosed} onClick={() => onChange({ hideClosed: !filters.hideClosed })}>
        Hide closed
      </Button>
    </ViewHeader>
  );
}
