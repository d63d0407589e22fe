// Hours worked on tasks. Agents use decimal hours, the servers seconds.
import { z } from 'zod';
import type { ToolClient } from './client.js';
import { optionalText, text, whole } from './inputs.js';
import { tool } from './tool.js';
import { hoursToSeconds, secondsToHours } from './views.js';

const BASE = '/timelog/api/entries';
/** A server may give fewer, and says so in `page_limit`. */
const LOG_PAGE = 200;
/**
 * With full pages of 200, the search covers at most 10,000 logs.
 */
const LOG_SCAN_PAGES = 50;
/** Many agents give up on a call after a minute, and would log the time a second time. */
const SAVED_LOG_SCAN_MS = 20_000;
/**
 * Hours may have one digit, but minutes and seconds need two: "9:00" matches, "10:5" does not.
 */
const CLOCK = /^(\d{1,2}):(\d{2})(?::(\d{2}))?$/;
/** The times that the servers store for a log with only a duration. */
const HOURS_ONLY = { start_time: '00:00:00', end_time: '23:59:00' };

interface LogTime {
  log_id: number;
  user_id?: number;
  project_id: number;
  task_id: number;
  task_date: string;
  start_time: string;
  end_time: string;
  /** In seconds, like the break. */
  total_hours: number;
  /**
   * Already taken off `total_hours`: 09:00 to 11:00 with a break of 1800 has a total of 5400.
   */
  break_time: number;
  /**
   * Goes through `Number` before it is used as a truth value, since the text "0" would otherwise
   * count as true.
   */
  is_billable: unknown;
  description?: string | null;
}
/**
 * The log is either the row itself or nested under `LogTime`, so read its fields through `logOf`.
 * The names stand beside the log in both shapes.
 */
type LogRow = (LogTime | { LogTime: LogTime }) & {
  user_name?: string | null;
  project_name?: string | null;
  /** "<title>||<uniq id>||<case number>" */
  task_name?: string | null;
};
interface LogPage {
  logtimes?: { logs?: LogRow[]; total: number; page: number; page_limit: number };
}

const logOf = (row: LogRow): LogTime => ('LogTime' in row ? row.LogTime : row);

function logView(row: LogRow) {
  const log = logOf(row);
  // "Fix login||ab||4" gives the title "Fix login" and the key "#4". A missing name becomes one
  // empty part, so both end up null.
  const [title, , caseNo] = (row.task_name ?? '').split('||');
  // One differing time is enough to show both. Otherwise the log has only a duration, and its
  // stored times would look like a whole day of work.
  const isTimed = log.start_time !== HOURS_ONLY.start_time || log.end_time !== HOURS_ONLY.end_time;
  return {
    id: log.log_id,
    user: row.user_name?.trim() || null,
    user_id: log.user_id,
    project_id: log.project_id,
    project: row.project_name || null,
    task_id: log.task_id,
    task_key: caseNo ? `#${caseNo}` : null,
    task_title: title || null,
    task_date: log.task_date,
    start_time: isTimed ? log.start_time : null,
    end_time: isTimed ? log.end_time : null,
    hours: secondsToHours(log.total_hours),
    break_hours: secondsToHours(log.break_time),
    is_billable: Boolean(Number(log.is_billable)),
    description: log.description || '',
  };
}

function secondsOfDay(time: string): number {
  // Without a match, `hours` is undefined and the error below follows. Midnight passes, because
  // "0" and "00" are non-empty texts. "9:30" gives 34200.
  const [, hours, minutes, seconds = 0] = CLOCK.exec(time) ?? [];
  if (!hours) throw new Error('Times must look like HH:MM or HH:MM:SS.');
  return Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds);
}

interface Times {
  start_time?: string | undefined;
  end_time?: string | undefined;
}

/** Both times, and the seconds between them; undefined if one is missing. */
function rangeOf({ start_time, end_time }: Times) {
  // A lone time is ignored, not even checked for its form. Creating then relies on the hours, and
  // updating keeps the stored times.
  if (!start_time || !end_time) return undefined;
  const [start, end] = [secondsOfDay(start_time), secondsOfDay(end_time)];
  // Equal times are refused too, as is a range past midnight, such as 22:00 to 02:00.
  if (end <= start) throw new Error('end_time must be after start_time.');
  return { times: { start_time, end_time }, seconds: end - start };
}

/** Looks through all visible logs, since the servers cannot read a single one. After `end`, no further page is begun. */
async function findLog(client: ToolClient, id: unknown, end = Infinity): Promise<LogRow> {
  // An id that is no positive number, such as "one", sends no request and goes straight to the
  // error.
  for (let page = 1; Number(id) > 0 && page <= LOG_SCAN_PAGES && Date.now() < end; page++) {
    const { logtimes } = await client.lab<LogPage>({ path: BASE, query: { page, limit: LOG_PAGE } });
    const logs = logtimes?.logs ?? [];
    const found = logs.find(row => Number(logOf(row).log_id) === Number(id));
    if (found) return found;
    // Compares with the limit that the server reports: 100 rows of 100 may have more behind them,
    // 60 of 100 are the last. A reply without logs also ends the search.
    if (logs.length < (logtimes?.page_limit || LOG_PAGE)) break;
  }
  // Also reached when the pages or the time run out, so it does not prove that the log is gone.
  throw new Error(`Time log ${String(id)} was not found among the logs you can see.`);
}

/** Reads a saved log again. Never fails, or the agent would log the time a second time. */
const savedLog = async (client: ToolClient, sent: LogRow) =>
  logView(await findLog(client, logOf(sent).log_id, Date.now() + SAVED_LOG_SCAN_MS).catch(() => sent));

const totalHours = z.number().gt(0).optional();
const day = optionalText.describe('YYYY-MM-DD, inclusive');
/**
 * The form is only described here. `secondsOfDay` checks it, once both times are present.
 */
const clockTime = optionalText.describe('HH:MM or HH:MM:SS');

export const timelogTools = [
  tool({
    name: 'list_timelogs',
    description: 'List time logs you can see, optionally by project, task and date range, paged.',
    input: {
      project_id: z.int().optional(),
      task_id: z.int().optional(),
      from: day,
      to: day,
      page: whole().optional(),
      limit: whole().max(100).optional(),
    },
    async run({ project_id, task_id, from, to, page = 1, limit = 20 }, client) {
      const query = { project_id, task_id, date_from: from, date_to: to, page, limit };
      const { logtimes } = await client.lab<LogPage>({ path: BASE, query });
      // A reply without `logtimes` becomes an empty first page with the limit that was asked for.
      // Otherwise the server's own limit is passed on, which can be lower.
      const { logs, total, page: at, page_limit } = logtimes ?? { total: 0, page: 1, page_limit: limit };
      return { items: (logs ?? []).map(logView), total, page: at, limit: page_limit };
    },
  }),
  tool({
    name: 'create_timelog',
    description:
      'Log time on a task. Give total_hours, or start_time and end_time. Quorvel logs time against a task, so task_id is needed.',
    input: {
      project_id: z.int().optional().describe('Kept for compatibility; the task decides the project'),
      task_id: whole().describe('Task id to log against'),
      task_date: z.string().describe('YYYY-MM-DD'),
      description: text(1),
      total_hours: totalHours,
      start_time: clockTime,
      end_time: clockTime,
      is_billable: z.boolean().optional(),
    },
    async run({ task_id, task_date, description, total_hours: hours = 0, ...input }, client) {
      const range = rangeOf(input);
      // A range wins over hours: 9:00 to 10:30 with 5 hours logs 5400 seconds.
      const total_hours = range?.seconds ?? hoursToSeconds(hours);
      // Checked after the conversion, as tiny hours can become zero seconds, and before the first
      // request, so that a refused call changes nothing.
      if (total_hours <= 0) throw new Error('Give total_hours, or both start_time and end_time.');
      const task = await client.task(task_id);
      const project_id = Number(task.project_id || task.project?.id || input.project_id);
      const is_billable = input.is_billable ? 1 : 0;
      // Without a range, the spread adds nothing and the item has no times at all.
      const item = { task_date, ...range?.times, total_hours, break_time: 0, is_billable, description };
      const { results } = await client.lab<{ results?: { status?: string; reason?: string; log_id?: number }[] }>({
        method: 'POST',
        path: BASE,
        body: { project_id, task_id, skip_duration: !range, items: [item] },
      });
      // The request can succeed while its item is refused, so the item's own status decides. No
      // result at all counts as a refusal.
      const { status, reason, log_id } = results?.[0] ?? {};
      if (status !== 'ok') throw new Error(`The time log was not saved: ${reason || 'validation failed'}.`);
      // Stands in for the log if it cannot be read back. Real times in `item` replace those of
      // `HOURS_ONLY`; if there are none, `logView` shows null. The parts of `task_name` are in the
      // order in which `logView` splits them.
      return savedLog(client, {
        ...HOURS_ONLY,
        ...item,
        log_id: Number(log_id),
        project_id,
        task_id,
        project_name: task.project?.name ?? null,
        task_name: [task.title, task.uniq_id, task.case_no].join('||'),
      });
    },
  }),
  tool({
    name: 'update_timelog',
    description: 'Change a time log (id from list_timelogs). Only the fields you pass change.',
    input: {
      timelog_id: z.string().describe('Time log numeric id'),
      task_date: optionalText,
      description: optionalText,
      total_hours: totalHours,
      start_time: optionalText.describe('Changes only together with end_time'),
      end_time: optionalText.describe('Changes only together with start_time'),
      is_billable: z.boolean().optional(),
    },
    async run({ timelog_id, total_hours: hours, ...input }, client) {
      // The log is read, merged and written back whole, so two overlapping changes could undo each
      // other. Using the number makes "1" and "01" the same key.
      return client.inTurn(`time log ${Number(timelog_id)}`, async () => {
        const row = await findLog(client, timelog_id);
        const log = logOf(row);
        const range = rangeOf(input);
        const isHoursOnly = !range && hours !== undefined;
        // Hours alone replace the whole time, so the old break goes: 3 hours are stored as 10800
        // with no break. With new times the break stays, and 12:00 to 14:00 less 1800 leaves 5400.
        const break_time = isHoursOnly ? 0 : Number(log.break_time) || 0;
        const withoutRange = isHoursOnly ? hoursToSeconds(hours) : Number(log.total_hours);
        const total_hours = range ? range.seconds - break_time : withoutRange;
        // Only new times are checked, so a log stored with zero can still get another description.
        if (range && total_hours <= 0)
          throw new Error(`Nothing is left of these times after the log's break of ${secondsToHours(break_time)} hours.`);
        const { start_time, end_time } = range?.times ?? (isHoursOnly ? HOURS_ONLY : log);
        // Carries every field, as unchanged ones are sent again. An empty date keeps the old one,
        // while an empty description clears the text.
        const body = {
          project_id: log.project_id,
          task_id: log.task_id,
          task_date: input.task_date || log.task_date,
          start_time,
          end_time,
          total_hours,
          break_time,
          is_billable: Number(input.is_billable ?? log.is_billable) || 0,
          description: input.description ?? log.description ?? '',
        };
        await client.lab({ method: 'PUT', path: `${BASE}/${log.log_id}`, body });
        // Nesting the merged log makes `logOf` choose it even if the row was flat, and the row's
        // names are kept.
        return savedLog(client, { ...row, LogTime: { ...log, ...body } });
      });
    },
  }),
];
