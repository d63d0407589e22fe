import { expect, test, vi } from 'vitest';
import type { StandIn } from '../../../dev/server/stand-in.js';
import { table, testCalls, type ToolCall } from '../../../dev/tool-table.js';

const BASE = '/timelog/api/entries';
const TASK = 'GET /scrum/api/tasks/4/detail';
/**
 * First page of the search for one log. An update sends it before the change to find the log and
 * again afterwards to read it back; a creation sends it only afterwards.
 */
const SCAN = `GET ${BASE}?page=1&limit=200`;

/** Log 1: two hours on task 4, with a break of half an hour. */
const addLog = (server: StandIn) =>
  server.world.timeLogs.add({
    user_id: 7,
    project_id: 11,
    task_id: 4,
    task_date: '2026-05-10',
    start_time: '09:00:00',
    end_time: '11:00:00',
    total_hours: 5400,
    break_time: 1800,
    is_billable: 1,
    description: 'Tests',
  });
const stored = { project_id: 11, task_id: 4, task_date: '2026-05-10', start_time: '09:00:00', end_time: '11:00:00' };
/**
 * An update sends the whole log, not just the changed fields. Spreading `fields` last replaces
 * values but leaves each key in its place, so the JSON text still matches the order of the tool's
 * body.
 */
const put = (fields: object) =>
  `PUT ${BASE}/1 ${JSON.stringify({ ...stored, total_hours: 5400, break_time: 1800, is_billable: 1, description: 'Tests', ...fields })}`;
const changed = (fields: object) => [SCAN, put(fields), SCAN];

const entry = { task_id: 4, task_date: '2026-05-10', description: 'Tests' };
/**
 * `skip_duration` is true when only hours were given and false when there is a time range. The
 * date comes first in the item, as in the tool.
 */
const post = (skip_duration: boolean, item: object) =>
  `POST ${BASE} ${JSON.stringify({ project_id: 11, task_id: 4, skip_duration, items: [{ task_date: '2026-05-10', ...item }] })}`;
/**
 * Expected for a lone start time, and also for 0.0001 hours: that is above zero, so the input
 * check lets it pass, but it is only 0.36 seconds and comes to nothing in whole seconds.
 */
const NO_DURATION = 'Give total_hours, or both start_time and end_time.';
const rest = { break_time: 0, is_billable: 0, description: 'Tests' };

/**
 * Each entry holds the tool, its input, what is expected and, if needed, a function that prepares
 * the server first. An empty `sent` shows that the input was refused before any request went out.
 */
const cases: ToolCall[] = [
  [
    'list_timelogs',
    { project_id: 11, from: '2026-05-10', to: '2026-05-10' },
    {
      sent: [`GET ${BASE}?project_id=11&date_from=2026-05-10&date_to=2026-05-10&page=1&limit=20`],
      answer: {
        items: [
          {
            id: 1,
            user: 'Ann Lee',
            user_id: 7,
            project_id: 11,
            project: 'Alpha',
            task_id: 4,
            task_key: '#4',
            task_title: 'Fix login',
            task_date: '2026-05-10',
            start_time: '09:00:00',
            end_time: '11:00:00',
            hours: 1.5,
            break_hours: 0.5,
            is_billable: true,
            description: 'Tests',
          },
        ],
        total: 1,
        page: 1,
        limit: 20,
      },
    },
    addLog,
  ],
  [
    'list_timelogs',
    { limit: 5 },
    { sent: [`GET ${BASE}?page=1&limit=5`], answer: { items: [], total: 0, page: 1, limit: 5 } },
    server => server.reply({ path: BASE }, 200, { success: true }),
  ],
  // A time range counts more than hours, and the task's project more than the one that is passed.
  [
    'create_timelog',
    { ...entry, project_id: 12, start_time: '9:00', end_time: '10:30:00', total_hours: 5 },
    {
      sent: [TASK, post(false, { start_time: '9:00', end_time: '10:30:00', total_hours: 5400, ...rest }), SCAN],
      answer: { id: 1, start_time: '09:00:00', end_time: '10:30:00', hours: 1.5, is_billable: false },
    },
  ],
  [
    'create_timelog',
    { ...entry, total_hours: 1.25, is_billable: true },
    {
      sent: [TASK, post(true, { total_hours: 4500, ...rest, is_billable: 1 }), SCAN],
      answer: { user: 'Ann Lee', start_time: null, end_time: null, hours: 1.25, is_billable: true },
    },
  ],
  ['create_timelog', { ...entry, start_time: '09:00' }, { sent: [], error: NO_DURATION }],
  ['create_timelog', { ...entry, total_hours: 0.0001 }, { sent: [], error: NO_DURATION }],
  [
    'create_timelog',
    { ...entry, start_time: '09:00', end_time: '9:00:00' },
    { sent: [], error: 'end_time must be after start_time.' },
  ],
  [
    'create_timelog',
    { ...entry, start_time: '09:00', end_time: '10:5' },
    { sent: [], error: 'Times must look like HH:MM or HH:MM:SS.' },
  ],
  [
    'create_timelog',
    { ...entry, total_hours: 25 },
    {
      sent: [TASK, post(true, { total_hours: 90000, ...rest })],
      error: 'The time log was not saved: A day has 24 hours.',
    },
    server => server.reply({ path: BASE }, 200, { success: true, results: [{ status: 'error', reason: 'A day has 24 hours' }] }),
  ],
  [
    'update_timelog',
    { timelog_id: '1', description: '', is_billable: false },
    { sent: changed({ is_billable: 0, description: '' }), answer: { hours: 1.5, is_billable: false, description: '' } },
    addLog,
  ],
  // One of the two times alone has no effect.
  ['update_timelog', { timelog_id: '1', start_time: '10:00' }, { sent: changed({}), answer: { start_time: '09:00:00' } }, addLog],
  [
    'update_timelog',
    { timelog_id: '1', total_hours: 3 },
    {
      sent: changed({ start_time: '00:00:00', end_time: '23:59:00', total_hours: 10800, break_time: 0 }),
      answer: { start_time: null, hours: 3, break_hours: 0 },
    },
    addLog,
  ],
  [
    'update_timelog',
    { timelog_id: '1', start_time: '12:00', end_time: '14:00' },
    { sent: changed({ start_time: '12:00', end_time: '14:00', total_hours: 5400 }), answer: { hours: 1.5, break_hours: 0.5 } },
    addLog,
  ],
  [
    'update_timelog',
    { timelog_id: '1', start_time: '12:00', end_time: '12:30' },
    { sent: [SCAN], error: "Nothing is left of these times after the log's break of 0.5 hours." },
    addLog,
  ],
  // A log without any time can still get another description.
  [
    'update_timelog',
    { timelog_id: '1', description: 'Talks' },
    { sent: changed({ total_hours: 0, description: 'Talks' }), answer: { hours: 0 } },
    server => {
      // `addLog` returns the record it added, so this changes what the search will find. The
      // update must still go through, because the tool refuses a total of zero only when new times
      // were passed.
      addLog(server).total_hours = 0;
      server.reply({ method: 'PUT', path: `${BASE}/1` }, 200, { success: true });
    },
  ],
  [
    'update_timelog',
    { timelog_id: '2', total_hours: 1 },
    { sent: [SCAN], error: 'Time log 2 was not found among the logs you can see.' },
    addLog,
  ],
  ['update_timelog', { timelog_id: 'one' }, { sent: [], error: 'Time log one was not found among the logs you can see.' }],
];

testCalls(cases);

// The first reply has 100 rows and a `page_limit` of 100, though 200 were asked for. A search that
// compared the rows with 200 would take this for the last page and miss log 1, which is the oldest
// and comes on page 2.
test('an old log is found behind hundreds of newer ones, also where a page holds fewer than were asked for', async () => {
  const { sent } = await table.run('update_timelog', { timelog_id: '1', total_hours: 1 }, server => {
    addLog(server).task_date = '2020-01-01';
    server.grow('timeLogs', 250);
    const logs = Array.from({ length: 100 }, () => ({ log_id: 2 }));
    server.reply({ path: BASE, times: 1 }, 200, { success: true, logtimes: { logs, page_limit: 100 } });
  });
  expect(sent.slice(0, 2)).toEqual([SCAN, SCAN.replace('page=1', 'page=2')]);
  expect(sent[2]).toMatch(`PUT ${BASE}/1 `);
});

// Every page read moves the clock on by 15 seconds, and the search may begin pages for 20. Page 1
// begins at 0 and page 2 at 15, but at 30 no third one does. The pages are full and hold only log
// 99, so nothing but the clock can end the search early.
test('the search for a saved log ends before its agent gives up and logs the time again', async () => {
  const others = Array.from({ length: 200 }, () => ({ log_id: 99 }));
  const pages = () => table.server.log().filter(({ method, path }) => method === 'GET' && path === BASE).length;
  // Taken before the clock is replaced, since the replacement adds to this value.
  const start = Date.now();
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => start + 15_000 * pages());
  const { answer } = await table.run('create_timelog', { ...entry, total_hours: 2 }, server =>
    server.reply({ method: 'GET', path: BASE }, 200, { success: true, logtimes: { logs: others, page_limit: 200 } }),
  );
  clock.mockRestore();
  expect(pages()).toBe(2);
  // The log was not found, so this answer is made from what was sent and from the task.
  expect(answer).toMatchObject({ id: 1, hours: 2, task_key: '#4' });
});

test('a log that was saved but cannot be read again is no failure, or the time would be logged twice', async () => {
  const logtimes = (logs: object[]) => ({ success: true, logtimes: { logs, total: logs.length, page: 1, page_limit: 200 } });
  // Here reading works but the list is empty, so the search ends without a match after one page.
  const created = await table.run('create_timelog', { ...entry, total_hours: 2 }, server =>
    server.reply({ method: 'GET', path: BASE }, 200, logtimes([])),
  );
  const time = { hours: 2, start_time: null, end_time: null, description: 'Tests' };
  expect(created.answer).toMatchObject({ id: 1, project: 'Alpha', task_key: '#4', ...time });

  // Here the single good reply serves the search before the change, and reading back afterwards
  // gets status 500. The row has its log nested under `LogTime`, the other shape that the tool has
  // to understand.
  const updated = await table.run('update_timelog', { timelog_id: '1', total_hours: 2 }, server => {
    const { id: log_id, ...log } = addLog(server);
    server.fail({ method: 'GET', path: BASE }, { status: 500 });
    server.reply({ method: 'GET', path: BASE, times: 1 }, 200, logtimes([{ LogTime: { log_id, ...log }, user_name: ' Ann ' }]));
  });
  // The name is trimmed, and without a `task_name` in the row there is no key to show.
  expect(updated.answer).toMatchObject({ id: 1, user: 'Ann', task_key: null, ...time });
});
