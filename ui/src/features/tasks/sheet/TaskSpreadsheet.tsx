/*
 * Turns the task groups and the user's column choice into what a virtualised table needs: the
 * ordered ids of the shown columns, one flat list of lines, and a shared object with lists,
 * options and callbacks. The header and the rows take their grid from the same CSS variable, so
 * their cells line up. The scroll viewport belongs to this component, and the body reads it to
 * find out what is in sight. Derived values are memoised where a new identity would sort the lines
 * or draw the rows again.
 */
import { useMemo, useRef, type CSSProperties } from 'react';
import type { BacklogPage, BacklogTask } from '../../../api/backlog.js';
import type { Source } from '../../../api/source.js';
import { isTableBusy, usePlaces } from '../../../api/user-busy.js';
import { ScrollArea } from '../../../kit/scroll-area.js';
import { agentOption, useAgentProfiles } from '../../../shared/agents/agent-profiles.js';
import { useTaskAgentRights, useTaskAgents, useTaskQaAgents } from '../../../shared/agents/task-agents.js';
import { ColumnsMenu } from '../ColumnsMenu.js';
import { DraggableHeaderRow } from '../DraggableHeaderRow.js';
import { applyVisibleOrder, mergeColumnOrder } from '../column-prefs.js';
import { ariaSort, nextSort } from '../sort.js';
import type { TaskGroup } from '../task-groups.js';
import type { TableLayout } from '../use-table-layout.js';
import { SheetBody } from './SheetBody.js';
import { SHEET_COLUMNS, SHEET_COLUMN_OPTIONS, sheetColumn, sheetLayout, sheetOptions, type Sheet } from './sheet-columns.js';
import { sheetLines } from './sheet-lines.js';

export interface TaskSpreadsheetProps extends Pick<BacklogPage, 'members' | 'types' | 'statuses' | 'sprints'>, TableLayout {
  source: Source;
  groups: readonly TaskGroup[];
  /** Whether the tasks are grouped. If not, there is one group without a heading. */
  grouped: boolean;
  /** By group. */
  loadingMore: Readonly<Record<string, boolean>>;
  loadMore: (group: string) => void;
  // The next two must keep their identity, or every row is drawn again.
  /** Called when a field was saved, to patch the loaded row. */
  onPatched: (taskId: number, fields: Partial<BacklogTask>) => void;
  onOpenTask: (task: BacklogTask) => void;
}

const COLUMN_IDS = SHEET_COLUMNS.map(column => column.id);

/** The tasks as one wide table in which every field can be edited in place. */
export function TaskSpreadsheet(props: TaskSpreadsheetProps) {
  const {
    source,
    groups,
    grouped,
    collapsed,
    members,
    types,
    statuses,
    sprints,
    columnChoice: columns,
    sort,
    onPatched,
    onOpenTask,
  } = props;
  const viewport = useRef<HTMLDivElement>(null);

  const order = mergeColumnOrder(COLUMN_IDS, columns.prefs.order);
  const { hidden } = columns.prefs;
  // The hidden list counts only for columns that have an entry in the menu. Key and title have
  // none, so they stay even if the preferences name them; the user would have no way to bring them
  // back.
  const isShown = (id: string) => !hidden.includes(id) || !SHEET_COLUMN_OPTIONS.some(option => option.id === id);
  // Joined to a string, the ids are compared by content: as long as the same columns are shown in
  // the same order, the array below keeps its identity and memoised rows aren't drawn again. Ids
  // must therefore not contain a space.
  const shownKey = order.filter(isShown).join(' ');
  const shown = useMemo(() => shownKey.split(' '), [shownKey]);
  const layout = sheetLayout(shown);

  const lists = useMemo(() => ({ members, types, statuses, sprints }), [members, types, statuses, sprints]);
  const tasks = useMemo(() => groups.flatMap(group => group.tasks), [groups]);
  // A task is sorted by the row that this returns for it, which lets a row stay where it is while
  // it is edited.
  const placeOf = usePlaces(tasks, isTableBusy);
  const lines = useMemo(
    () => sheetLines(groups, { placeOf, grouped, collapsed, sort, lists }),
    [groups, placeOf, grouped, collapsed, sort, lists],
  );
  const taskIds = useMemo(() => tasks.map(task => task.id), [tasks]);
  const agents = useTaskAgents(taskIds, source);
  const qaAgents = useTaskQaAgents(taskIds, source);
  // Only an explicit false locks the agent field. Without an entry for a task, the body treats it
  // as assignable.
  const rights = useTaskAgentRights(taskIds, source);
  const profiles = useAgentProfiles();

  // The options are built once for all rows. When the agent profiles change, this object is new
  // and every rendered row is drawn with the new choices.
  const sheet = useMemo((): Sheet => {
    const options = sheetOptions(lists, profiles.map(agentOption));
    return { ...lists, options, source, onPatched, onOpenTask };
  }, [lists, profiles, source, onPatched, onOpenTask]);

  // The scroll padding is 60px at the usual root font size: 28 for the sticky header and 32 for a
  // sticky group heading. Without it, a cell that is scrolled into view could end up beneath them.
  return (
    <ScrollArea viewportRef={viewport} className="flex-1" viewportClassName="scroll-pt-15">
      {/* The rows are grids: with table layout the browser would measure and paint all of them again for each new row. */}
      <table
        aria-rowcount={lines.length + 1}
        className="block"
        style={{ minWidth: layout.width, '--columns': layout.template } as CSSProperties}
      >
        <thead className="sticky top-0 z-20 block bg-background [&>tr]:grid [&>tr]:grid-cols-(--columns)">
          <DraggableHeaderRow
            cells={shown.map(sheetColumn).map(({ id, label, sortValue }) => ({
              id,
              content: label,
              sortable: true,
              sort: ariaSort(sort, id),
              onClick: sortValue && (() => props.onSort(nextSort(sort, id))),
              className: 'border-r pl-[3px]', // in line with the text of the editors
            }))}
            trailing={
              <th className="border-b p-0 text-left leading-none">
                <ColumnsMenu options={SHEET_COLUMN_OPTIONS} hidden={hidden} onToggle={columns.toggleColumn} />
              </th>
            }
            onReorder={ids => columns.setOrder(applyVisibleOrder(order, ids))}
          />
        </thead>
        <SheetBody
          viewport={viewport}
          lines={lines}
          shown={shown}
          sheet={sheet}
          agents={agents}
          qaAgents={qaAgents}
          rights={rights}
          collapsed={collapsed}
          onToggleGroup={props.onToggleGroup}
          loadingMore={props.loadingMore}
          loadMore={props.loadMore}
        />
      </table>
    </ScrollArea>
  );
}
