/*
 * Draws the state chips and the search field of the board, and holds the rule for which items a
 * filter lets through. The bar keeps no state: filter and query come in as props, and each click
 * or input goes back through a callback.
 */
import { FilterChip, FilterChips } from '../../../kit/chips.js';
import { SearchField } from '../../../kit/search-field.js';
import { BOARD_STATES, STATE_LOOKS, type BoardItem, type BoardState } from './board-items.js';
import { countStates } from './board-tally.js';

/** "tidy" means the sessions without a task. */
export type StateFilter = 'all' | 'tidy' | BoardState;

/**
 * "tidy" looks at the place and the other filters at the status, so one item can count under "No
 * task" and under its state. The numbers on the chips may therefore add up to more than the number
 * under "All".
 */
export const passesFilter = ({ place, status }: BoardItem, filter: StateFilter): boolean =>
  filter === 'tidy' ? place !== 'task' : filter === 'all' || filter === status;

interface BoardFilterBarProps {
  /** All items, since the numbers ignore the search. */
  items: readonly BoardItem[];
  filter: StateFilter;
  onFilter: (filter: StateFilter) => void;
  query: string;
  onQuery: (query: string) => void;
}

export function BoardFilterBar({ items, filter, onFilter, query, onQuery }: BoardFilterBarProps) {
  const counts = countStates(items);
  // Chips with a count of 0 are left out below, except the chosen one, which must stay so that a
  // second click can return to "all".
  const chips = [
    ...BOARD_STATES.map(state => ({ value: state, count: counts[state], ...STATE_LOOKS[state] })),
    { value: 'tidy' as const, count: items.filter(item => passesFilter(item, 'tidy')).length, label: 'No task', tone: undefined },
  ];
  return (
    <div className="flex flex-wrap items-center justify-between gap-2">
      <FilterChips label="Filter by state">
        <FilterChip active={filter === 'all'} count={items.length} onClick={() => onFilter('all')}>
          All
        </FilterChip>
        {chips
          .filter(({ value, count }) => count > 0 || value === filter)
          .map(({ value, count, label, tone }) => (
            <FilterChip
              key={value}
              active={value === filter}
              count={count}
              tone={tone}
              onClick={() => onFilter(value === filter ? 'all' : value)}
            >
              {label}
            </FilterChip>
          ))}
      </FilterChips>
      <SearchField
        label="Search sessions"
        title="Search task, agent, model, person and branch"
        className="min-w-40 flex-1 @min-[800px]:max-w-56"
        value={query}
        onChange={onQuery}
      />
    </div>
  );
}
