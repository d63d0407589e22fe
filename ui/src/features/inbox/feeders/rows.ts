// What the feeders' rows have in common.
import { taskKeyOf } from '#contract/task.js';
import type { MyTaskItem } from '../../../api/my-tasks.js';
import { parseServerTime } from '../../../shared/format/dates.js';
import { firstToldAt, useInbox, type InboxTask } from '../../../stores/inbox.js';

export const { upsert } = useInbox.getState();

/** The time of an event that polls report again and again. Without a readable time, it is the time of the first report. */
export const rowTime = (id: string, time: string | null): number => parseServerTime(time) ?? firstToldAt(id) ?? Date.now();

export const inboxTaskRef = ({ task, projectShortName, source }: MyTaskItem): InboxTask & { key: string } => ({
  taskId: task.id,
  key: taskKeyOf({ case_no: task.case_no, project: { short_name: projectShortName } }),
  title: task.title,
  source,
});
