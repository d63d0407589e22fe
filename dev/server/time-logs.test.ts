/*
 * Checks over HTTP how time logs are created, changed, filtered and paged, with the shared desktop
 * server that is reset before each test. The numbering of logs therefore starts at 1 in every
 * test, which is why the first one can be addressed as entry 1. Logs are created in batches, and
 * each item gets a result of its own.
 */
import { expect, test } from 'vitest';
import type { TimeLogRow } from './records.js';
import { ann, bo, server } from './test-server.js';

const API = '/timelog/api/entries';
const list = async (query = '', page = 'page=1&limit=20') =>
  (await ann.get<{ logtimes: { logs: TimeLogRow[]; total: number } }>(`${API}?${page}${query}`)).data.logtimes;
/**
 * Despite its name, total_hours counts seconds: 5400 is the hour and a half from 9:00 to 10:30.
 */
const item = { task_date: '2026-05-10', total_hours: 5400, break_time: 0, is_billable: 1, description: 'Tests' };
const range = { ...item, start_time: '9:00', end_time: '10:30' };
const create = (items: object[], skip_duration = false) =>
  ann.post<{ results: object[] }>(API, { project_id: 11, task_id: 4, skip_duration, items });

test('time is logged with or without a start and an end, each item by itself', async () => {
  // An end equal to the start, an hour that does not exist, no duration, and a day that February
  // lacks.
  const wrong = [
    { ...range, end_time: '09:00' },
    { ...range, start_time: '25:00' },
    { ...range, total_hours: 0 },
    { ...range, task_date: '2026-02-30' },
  ];
  const { data } = await create([range, ...wrong]);
  // The results keep the order of the items, and the four wrong ones do not stop the good one from
  // being stored.
  expect(data.results).toEqual([
    { status: 'ok', log_id: 1 },
    ...wrong.map(() => ({ status: 'error', reason: expect.any(String) })),
  ]);
  await create([{ ...item, task_date: '2026-05-11' }], true);
  const { logs, total } = await list();
  expect(total).toBe(2);
  // A log without times spans the day from 00:00 to 23:59 but keeps its 5400 seconds. It comes
  // first because later days are listed first.
  expect(logs[0]?.LogTime).toMatchObject({ start_time: '00:00:00', end_time: '23:59:00', total_hours: 5400 });
  expect(logs[1]).toMatchObject({
    LogTime: { log_id: 1, user_id: 7, start_time: '09:00:00', end_time: '10:30:00' },
    user_name: 'Ann Lee',
    project_name: 'Alpha',
    task_name: 'Fix login||qd-task-4||4',
  });
});

test('a log is changed as a whole, by its owner or an admin', async () => {
  await create([range]);
  const fields = { ...range, project_id: 11, task_id: 6, total_hours: 60 };
  // Only the description is missing here, and that is enough for a 400, since a change has to send
  // the whole log.
  const { description: _description, ...partial } = fields;
  expect([(await ann.put(`${API}/1`, partial)).status, (await bo.put(`${API}/1`, fields)).status]).toEqual([400, 403]);
  // Task 6 is accepted below with project 11, so it is the other project that makes this fail.
  expect((await ann.put(`${API}/1`, { ...fields, project_id: 12 })).status).toBe(400);
  // The 60 seconds do not match the span from 9:00 to 10:30, and the server accepts them as sent.
  expect((await ann.put(`${API}/1`, fields)).status).toBe(200);
  expect((await list()).logs[0]?.LogTime).toMatchObject({ task_id: 6, total_hours: 60, description: 'Tests' });
});

test('logs are found by project, task and days, in pages', async () => {
  await create(['08', '09', '10', '11'].map(day => ({ ...range, task_date: `2026-05-${day}` })));
  const days = async (query: string) => (await list(query)).logs.map(row => row.LogTime.task_date.slice(-2));
  // Both ends of the range count, so the 9th and the 10th are found and the 8th and the 11th are
  // not.
  expect(await days('&project_id=11&task_id=4&date_from=2026-05-09&date_to=2026-05-10')).toEqual(['10', '09']);
  expect([await days('&task_id=6'), await days('&project_id=12')]).toEqual([[], []]);
  server.grow('timeLogs', 250);
  const sizes = [1, 2, 3].map(async page => (await list('', `page=${page}&limit=200`)).logs.length);
  // 250 logs in pages of 200 give 200, then 50, and an empty page after the end instead of an
  // error.
  expect(await Promise.all(sizes)).toEqual([200, 50, 0]);
  expect((await ann.get(`${API}?page=1&limit=201`)).status).toBe(400);
});
