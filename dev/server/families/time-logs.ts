/*
 * Lists, adds and changes the hours that people book on tasks. A new batch and a change both go
 * through place, which checks the project and the task, and entry, which checks the day, the times
 * and the duration before anything is stored. Listing is limited to projects the caller sees, and
 * row joins each log with the names that belong to its ids.
 */
import { projectFor, seenProjects, taskFor } from '../access.js';
import type { Input } from '../core/input.js';
import { Refusal } from '../core/refusal.js';
import { get, post, put, type Call, type Family } from '../core/route.js';
import { fullName } from '../data/people.js';
import type { TimeLog } from '../data/time-logs.js';
import type { Id, TimeLogRow } from '../records.js';
import type { World } from '../world.js';

const PAGE_LIMIT = 200;
const DAY_SECONDS = 86_400;

/** Hours worked on tasks. */
export const timeLogs: Family = {
  answers: 'flat',
  routes: [get('/timelog/api/entries', list), post('/timelog/api/entries', create), put('/timelog/api/entries/#id', change)],
};

function list(call: Call) {
  const { query, world } = call;
  const [project, task] = [query.optionalId('project_id'), query.optionalId('task_id')];
  // Days are compared as text, so the empty string lies before every day and '9999' serves as the
  // open end.
  const [from, to] = [query.day('date_from') ?? '', query.day('date_to') ?? '9999'];
  const [page, limit] = [query.id('page'), query.id('limit')];
  if (limit > PAGE_LIMIT) throw new Refusal(400, `limit must be at most ${PAGE_LIMIT}.`);
  // Asking for a project outside this set gives an empty list, not a refusal.
  const seen = new Set(seenProjects(call).map(item => item.id));
  const logs = world.timeLogs
    .where(log => seen.has(log.project_id) && log.task_date >= from && log.task_date <= to)
    .filter(log => (project === null || log.project_id === project) && (task === null || log.task_id === task))
    .sort((one, other) => other.task_date.localeCompare(one.task_date) || other.id - one.id);
  // Page 2 with a limit of 50 takes slice(50, 100). The total counts all matching logs, before the
  // cut.
  const rows = logs.slice((page - 1) * limit, page * limit).map(log => row(world, log));
  return { logtimes: { logs: rows, total: logs.length, page, page_limit: limit } };
}

function row(world: World, { id, ...log }: TimeLog): TimeLogRow {
  const { title, uniq_id, case_no } = world.tasks.need(log.task_id);
  return {
    LogTime: { log_id: id, ...log },
    user_name: fullName(world.people.need(log.user_id)),
    project_name: world.projects.need(log.project_id).name,
    task_name: `${title}||${uniq_id}||${case_no}`,
  };
}

/** The project and the task that were sent. They must belong together. */
function place(call: Call) {
  const project_id = projectFor(call, call.body.id('project_id')).id;
  const task_id = taskFor(call, call.body.id('task_id')).id;
  if (call.world.tasks.need(task_id).project_id !== project_id) throw new Refusal(400, 'This task belongs to another project.');
  return { project_id, task_id };
}

function create(call: Call) {
  const { body, world, person } = call;
  // Checked once and outside the try, so a wrong project or task refuses the whole batch, not
  // single items.
  const target = place(call);
  const untimed = body.flag('skip_duration');
  const results = body.records('items').map(item => {
    // One item that is refused does not stop the others.
    try {
      return { status: 'ok', log_id: world.timeLogs.add({ ...target, user_id: person.id, ...entry(item, untimed) }).id };
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      return { status: 'error', reason: error.message };
    }
  });
  return { results };
}

function change(call: Call & { ids: { id: Id } }) {
  const { body, world, person } = call;
  const log = world.timeLogs.need(call.ids.id);
  projectFor(call, log.project_id);
  if (log.user_id !== person.id && !person.admin) throw new Refusal(403, 'Only its owner may change a time log.');
  body.sent('description');
  // Both calls finish before Object.assign writes, so a refusal in them leaves the log as it was.
  // The user_id is not among the fields written, so a change by an admin keeps the owner.
  Object.assign(log, place(call), entry(body, false));
}

function entry(item: Input, untimed: boolean) {
  const task_date = item.day('task_date');
  if (!task_date) throw new Refusal(400, 'task_date must not be empty.');
  const start_time = untimed ? '00:00:00' : time(item, 'start_time');
  const end_time = untimed ? '23:59:00' : time(item, 'end_time');
  // Comparing text works because time pads the hours: '09:30:00' sorts before '10:00:00', while
  // '9:30' would not. Work past midnight, such as 22:00 to 02:00, is refused.
  if (end_time <= start_time) throw new Refusal(400, 'The end must come after the start.');
  // Counted in seconds despite the name: an hour and a half is 5400.
  const total_hours = item.whole('total_hours');
  if (total_hours < 1 || total_hours > DAY_SECONDS) throw new Refusal(400, 'A time log has between a second and a day.');
  return {
    task_date,
    start_time,
    end_time,
    total_hours,
    break_time: item.whole('break_time'),
    is_billable: item.one('is_billable', [0, 1]),
    description: item.text('description'),
  };
}

function time(item: Input, name: string): string {
  // No match leaves hours empty, which the next test refuses. '9:05' gives '9', '05' and the
  // default '00', and so '09:05:00'.
  const [, hours = '', minutes = '', seconds = '00'] = /^(\d\d?):(\d\d)(?::(\d\d))?$/.exec(item.text(name)) ?? [];
  if (!hours || Number(hours) > 23 || Number(minutes) > 59 || Number(seconds) > 59) {
    throw new Refusal(400, `${name} must be a time such as 09:30.`);
  }
  return `${hours.padStart(2, '0')}:${minutes}:${seconds}`;
}
