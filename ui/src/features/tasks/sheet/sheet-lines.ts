import type { BacklogTask } from '../../../api/backlog.js';
import { sortedBy, type TableSort } from '../sort.js';
import type { TaskGroup } from '../task-groups.js';
import { SHEET_COLUMNS, type SheetLists } from './sheet-columns.js';

/** All lines have the same height, so the position of each is known without rendering those above. */
export type SheetLine =
  { kind: 'group' | 'more'; key: string; group: TaskGroup } | { kind: 'task'; key: string; task: BacklogTask };

interface Shown {
  /** The version of the task by which its row is sorted. It may be older than the one that is shown. */
  placeOf: (task: BacklogTask) => BacklogTask;
  grouped: boolean;
  collapsed: ReadonlySet<string>;
  sort: TableSort;
  lists: SheetLists;
}

export function sheetLines(groups: readonly TaskGroup[], { placeOf, grouped, collapsed, sort, lists }: Shown): SheetLine[] {
  /** The rows of one group. The column that sorts them may be hidden. */
  function sortTasks(tasks: readonly BacklogTask[]): readonly BacklogTask[] {
    const [by] = sort;
    const sortValue = SHEET_COLUMNS.find(({ id }) => id === by?.id)?.sortValue;
    return by && sortValue ? sortedBy(tasks, task => sortValue(placeOf(task), lists), by.desc) : tasks;
  }
  return groups.flatMap(group => {
    const heading: SheetLine[] = grouped ? [{ kind: 'group', key: `group ${group.key}`, group }] : [];
    if (grouped && collapsed.has(group.key)) return heading;
    const tasks = sortTasks(group.tasks).map((task): SheetLine => ({
      kind: 'task',
      key: `task ${task.id}`,
      task,
    }));
    const more: SheetLine[] = group.hasMore ? [{ kind: 'more', key: `more ${group.key}`, group }] : [];
    return [...heading, ...tasks, ...more];
  });
}
