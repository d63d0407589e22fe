import { numberOf, textOf } from '#contract/values.js';
import { anyText, integer, list, record } from '../../../api/readers.js';
import { apiGet, requireRows } from '../../../api/request.js';
import type { Source } from '../../../api/source.js';

const WIDGET_LIST_LIMIT = 8;

export type DueKind = 'overdue' | 'upcoming';

const readTasks = list(record({ id: integer, case_no: numberOf, title: anyText, due_date: textOf }));

async function dueTasksOf(kind: DueKind, source: Source) {
  const path = `/scrum/api/activity/${kind}`;
  const answer = await apiGet(path, source, { page: 1, limit: WIDGET_LIST_LIMIT });
  const { items } = requireRows(answer, 'items', path);
  return readTasks(items).map(task => ({ ...task, source }));
}

/** The user's first few on both servers. Many have no account on v4, so only the desktop server's failure is one. */
export async function loadDueTasks(kind: DueKind) {
  const lists = await Promise.all([dueTasksOf(kind, 'qd'), dueTasksOf(kind, 'v4').catch(() => [])]);
  return lists
    .flat()
    .sort((a, b) => a.due_date.localeCompare(b.due_date))
    .slice(0, WIDGET_LIST_LIMIT);
}
