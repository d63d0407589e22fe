/*
 * Filters, groups and draws the sessions of a board, and holds the state of the view: open rows,
 * closed groups, groups shown in full and the session to link. Items pass the state filter and the
 * search, then go through `groupBoardItems` into frames whose rows come from `rowsOf`. When
 * grouped by status, the sessions without a task go to `TidyList` instead. A new `Jump` clears
 * whatever could hide its session, opens the row and, one frame later, scrolls to it and focuses
 * it.
 */
import { memo, useCallback, useEffect, useLayoutEffect, useState, type ComponentProps } from 'react';
import type { WorkspaceSession } from '#contract/agents.js';
import type { BoardSession } from '../../../api/agent-board-records.js';
import { Button } from '../../../kit/button.js';
import { ShowAll } from '../../../kit/disclosure.js';
import { EmptyState } from '../../../kit/empty-state.js';
import { List } from '../../../kit/list.js';
import { useSteady } from '../../../kit/use-steady.js';
import {
  groupBoardItems,
  matchesBoardQuery,
  sortBoardItems,
  type BoardItem,
  type BoardState,
  type GroupBy,
} from './board-items.js';
import { BoardFilterBar, passesFilter, type StateFilter } from './BoardFilterBar.js';
import { LinkSessionDialog } from './LinkSessionDialog.js';
import { SessionGroup, TidyList } from './SessionGroups.js';
import { SessionRow } from './SessionRow.js';

/**
 * A longer group shows this many rows until it is expanded.
 */
const ROWS_PER_GROUP = 6;

/** Asks the list to open the first session with a state. Each new object is a new request. */
export interface Jump {
  status: BoardState;
}

/**
 * The sets are never changed in place: `without` and `toggled` build new ones, since React skips a
 * render when the state is still the same object.
 */
type Keys = ReadonlySet<string>;
const NONE: Keys = new Set();
const without = (keys: Keys, gone: string): Keys => new Set([...keys].filter(key => key !== gone));
const toggled = (keys: Keys, key: string): Keys => (keys.has(key) ? without(keys, key) : new Set(keys).add(key));

const rowOf = (uuid: string) => document.getElementById(`session-${uuid}`);
/**
 * A row that is not on the page is ignored. `preventScroll` keeps the browser from jumping to the
 * row, which would disturb the smooth scroll of a jump.
 */
const focusRow = (uuid: string) => rowOf(uuid)?.querySelector<HTMLElement>('[data-session-row]')?.focus({ preventScroll: true });

/** Keeps the focus on a session's row. If a new board moves the row to another group, it is mounted again. */
function useFocusedRow(items: readonly BoardItem[]): Pick<ComponentProps<'div'>, 'onFocus' | 'onBlur'> {
  const [focused, setFocused] = useState<string>();
  useLayoutEffect(() => {
    // The browser falls back to the body when the focused element is removed, so this test finds a
    // lost focus without taking it from a dialog or field that has it now. A layout effect puts it
    // back before the next paint.
    if (focused && document.activeElement === document.body) focusRow(focused);
  }, [items, focused]);
  return {
    // React lets both events bubble, so one pair of handlers on the list serves all rows. Moving
    // between rows gives a blur and then a focus, and the later value wins.
    onFocus: ({ target }) => setFocused(target.closest<HTMLElement>('[data-session]')?.dataset['session']),
    onBlur: () => setFocused(undefined),
  };
}

interface SessionListProps {
  items: readonly BoardItem[];
  groupBy: GroupBy;
  jump: Jump | null;
  /** The sessions that can be continued on this machine, by uuid. */
  resumable: ReadonlyMap<string, WorkspaceSession>;
  /** Called when a session was linked to a task. */
  onChanged: () => void;
}

export const SessionList = memo(function SessionList({ items: latest, groupBy, jump, resumable, onChanged }: SessionListProps) {
  // Filters, rows and jumps all read `items`, not `latest`, so that they agree on one set of
  // sessions.
  const { value: items, onPointerMove } = useSteady(latest);
  const [filter, setFilter] = useState<StateFilter>('all');
  const [query, setQuery] = useState('');
  const [openRows, setOpenRows] = useState(NONE);
  const [closedGroups, setClosedGroups] = useState(NONE);
  const [fullGroups, setFullGroups] = useState(NONE);
  const [linkTarget, setLinkTarget] = useState<BoardSession | null>(null);
  const [focusTarget, setFocusTarget] = useState<{ uuid: string } | null>(null);
  const keepFocus = useFocusedRow(items);
  const toggleRow = useCallback((uuid: string) => setOpenRows(open => toggled(open, uuid)), []);
  const clearFilters = () => {
    setFilter('all');
    setQuery('');
  };

  const [lastJump, setLastJump] = useState(jump);
  // This runs during render, so React starts over with the new state before it draws the rows.
  // `setLastJump` must run even if no session is found, or the condition would stay true and the
  // render would loop. A jump already present on mount is not followed, as `lastJump` starts with
  // it.
  if (jump !== lastJump) {
    setLastJump(jump);
    // The search covers unfiltered items in the order the groups use, so it finds the session that
    // is shown first for that state. A null `jump` matches nothing.
    const first = sortBoardItems(items).find(({ status }) => status === jump?.status);
    if (first) {
      const { uuid } = first.session;
      clearFilters();
      setClosedGroups(NONE);
      setOpenRows(new Set(openRows).add(uuid));
      setFocusTarget({ uuid });
    }
  }
  useEffect(() => {
    if (!focusTarget) return;
    // Waiting a frame lets the reopened groups and rows reach the page first. `focusTarget` is a
    // new object for each jump, so a second jump to the same session scrolls again.
    const frame = requestAnimationFrame(() => {
      rowOf(focusTarget.uuid)?.scrollIntoView({ block: 'center', behavior: 'smooth' });
      focusRow(focusTarget.uuid);
    });
    return () => cancelAnimationFrame(frame);
  }, [focusTarget]);

  // Taken over all items, not only the passing ones, so that a bar keeps its length when the
  // filter changes.
  const maxTokens = items.reduce((most, { tokens }) => Math.max(most, tokens), 0);
  function rowsOf(key: string, members: readonly BoardItem[], inbox = false) {
    // A jump can lead to a row past the sixth, so the group that holds its target is shown in
    // full; otherwise there would be no row to scroll to.
    const isFull = fullGroups.has(key) || members.some(({ session }) => session.uuid === focusTarget?.uuid);
    function showFewer(): void {
      setFullGroups(without(fullGroups, key));
      // While the target stays set, its group counts as full, so removing the key alone would not
      // shorten it.
      setFocusTarget(null);
    }
    // A group of 9 shows 6 rows and "Show 3 more"; a group of exactly 6 has no button.
    return (
      <ul className="divide-y">
        {(isFull ? members : members.slice(0, ROWS_PER_GROUP)).map(item => (
          <SessionRow
            key={item.session.uuid}
            item={item}
            maxTokens={maxTokens}
            expanded={openRows.has(item.session.uuid)}
            resumable={resumable.get(item.session.uuid)}
            inbox={inbox}
            showPerson={groupBy !== 'person'}
            onToggle={toggleRow}
            onLink={setLinkTarget}
          />
        ))}
        {members.length > ROWS_PER_GROUP && (
          <li className="flex h-8 items-center justify-center">
            <ShowAll expanded={isFull} onClick={isFull ? showFewer : () => setFullGroups(new Set(fullGroups).add(key))}>
              Show {members.length - ROWS_PER_GROUP} more
            </ShowAll>
          </li>
        )}
      </ul>
    );
  }

  const passing = items.filter(item => passesFilter(item, filter) && matchesBoardQuery(item, query));
  // `groupBoardItems` leaves sessions without a task out only when it groups by status. In the
  // other groupings they are already among the groups and would appear twice.
  const toTidy = groupBy === 'status' ? sortBoardItems(passing.filter(item => passesFilter(item, 'tidy'))) : [];
  return (
    <>
      <BoardFilterBar items={items} filter={filter} onFilter={setFilter} query={query} onQuery={setQuery} />
      {passing.length === 0 ? (
        <EmptyState
          className="rounded-lg border border-dashed wrap-anywhere"
          title={query.trim() ? `No session matches "${query.trim()}".` : 'No session matches this filter.'}
          action={<Button onClick={clearFilters}>Clear filters</Button>}
        />
      ) : (
        <List className="-mt-2 flex flex-col gap-2" onPointerMove={onPointerMove} {...keepFocus}>
          {groupBoardItems(passing, groupBy).map(group => (
            <SessionGroup
              key={group.key}
              group={group}
              open={!closedGroups.has(group.key)}
              onToggle={() => setClosedGroups(toggled(closedGroups, group.key))}
            >
              {rowsOf(group.key, group.items)}
            </SessionGroup>
          ))}
          {toTidy.length > 0 && <TidyList items={toTidy} rowsOf={(place, members) => rowsOf(place, members, true)} />}
        </List>
      )}
      {linkTarget && <LinkSessionDialog session={linkTarget} onClose={() => setLinkTarget(null)} onLinked={onChanged} />}
    </>
  );
});
