import type { BacklogPage, BacklogTask } from '../../../api/backlog.js';
import { memberName } from '../../../shared/tasks/MemberAvatar.js';
import { sortedBy, type SortValue, type TableSort } from '../sort.js';

export type SheetLists = Pick<BacklogPage, 'members' | 'types' | 'sprints'>;

/** A value that is shown by its name sorts by its name. */
const values: Record<string, (task: BacklogTask, lists: SheetLists) => SortValue> = {
  key: task => task.case_no,
  title: task => task.title,
  status: task => task.status_name,
  priority: task => task.priority,
  assignee(task, { members }) {
    const member = members.find(({ user_id }) => user_id === task.assign_to);
    return member && memberName(member);
  },
  type: (task, { types }) => types.find(type => type.id === task.type_id)?.name,
  sprint: (task, { sprints }) => sprints.find(sprint => sprint.id === task.milestone_id)?.title,
  due_date: task => task.due_date,
  story_point: task => task.story_point,
  estimate: task => task.estimated_hours,
  updated: task => task.last_updated_at,
};
/** The agent columns cannot be sorted by: their values come later, from another request. */
export const SHEET_SORTABLE_COLUMNS: readonly string[] = Object.keys(values);

const sheetSortValue = (columnId: string, task: BacklogTask, lists: SheetLists): SortValue => values[columnId]?.(task, lists);

/** The rows of one group; also by a column that is hidden. */
export function sortSheetTasks(tasks: readonly BacklogTask[], [sort]: TableSort, lists: SheetLists): readonly BacklogTask[] {
  if (!sort || !SHEET_SORTABLE_COLUMNS.includes(sort.id)) return tasks;
  return sortedBy(tasks, task => sheetSortValue(sort.id, task, lists), sort.desc);
}
