import { numberOf, recordOf, textOf } from '#contract/values.js';
import { anyText, integer, list, record } from '../../../api/readers.js';
import { apiGet } from '../../../api/request.js';
import type { Source } from '../../../api/source.js';
import { isPast } from '../../../shared/format/dates.js';

const WIDGET_LIST_LIMIT = 8;

export type DueKind = 'overdue' | 'upcoming';

const readTasks = list(record({ id: integer, case_no: numberOf, title: anyText, due_date: textOf }));

async function listOf(kind: DueKind, source: Source) {
  const answer = await apiGet(`/scrum/api/activity/${kind}`, source, { page: 1, limit: WIDGET_LIST_LIMIT });
  return readTasks(recordOf(answer)['items']).map(task => ({ ...task, source }));
}

/** The user's first open tasks with a due date. The server divides them by its own time zone, so both of its lists are needed. */
export const loadDueTasks = async (source: Source) =>
  (await Promise.all([listOf('overdue', source), listOf('upcoming', source)])).flat();

type DueTask = Awaited<ReturnType<typeof loadDueTasks>>[number];

/** The tasks for a widget, by the date where the user is. */
export const dueTasksOf = (tasks: readonly DueTask[], kind: DueKind, today: number): DueTask[] =>
  tasks
    .filter(({ due_date }) => isPast(due_date, today) === (kind === 'overdue'))
    .sort((a, b) => a.due_date.localeCompare(b.due_date))
    .slice(0, WIDGET_LIST_LIMIT);
