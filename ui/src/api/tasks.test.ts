import { beforeEach, expect, test, vi } from 'vitest';
import type { ApiRequest } from '#contract/data.js';
import { taskKeyOf } from '#contract/task.js';
import { fakeQv } from '../../../dev/fake-qv.js';
import type { TaskDetail } from './task-detail.js';
import { addPlainComment, addTaskComment, fetchTaskDetail, startTaskIfNew } from './tasks.js';

const sent: ApiRequest[] = [];
let answer: unknown;
const dispatchEvent = vi.fn();
beforeEach(() => {
  sent.length = 0;
  dispatchEvent.mockClear();
  vi.stubGlobal('window', { dispatchEvent });
  fakeQv({
    'api:request'(request: ApiRequest) {
      sent.push(request);
      return Promise.resolve({ ok: answer !== null, status: answer === null ? 403 : 200, data: answer });
    },
  });
});

const task = { id: 7, custom_status_id: 1, project: { id: 3 }, source: 'qd' } as TaskDetail;
const [toDo, late, first, early] = [
  { id: 1, status_master_id: 1 },
  { id: 2, status_master_id: 2, seq: 3 },
  { id: 3, status_master_id: 2 },
  { id: 4, status_master_id: 2, seq: 1 },
];

test.each([
  ['moves to the first status in progress', [toDo, late, first, early], 1, 3],
  ['stays when it was begun', [toDo, late], 2, null],
  ['stays without such a status', [toDo], 1, null],
  ['stays in a status that nobody knows', [toDo, late], 9, null],
])('a task %s', async (_, statuses, custom_status_id, to) => {
  answer = statuses;
  expect(await startTaskIfNew({ ...task, custom_status_id })).toBe(to !== null);
  expect(sent.slice(1)).toEqual(
    to === null ? [] : [{ method: 'PATCH', path: '/scrum/api/tasks/7/status', body: { custom_status_id: to }, source: 'qd' }],
  );
});

test('a task has the server that it came from', async () => {
  answer = { success: true, data: { id: 7, source: 'elsewhere' } };
  expect((await fetchTaskDetail(7, 'v4')).source).toBe('v4');
  expect((await fetchTaskDetail(7, 'qd')).source).toBe('qd');
  expect(taskKeyOf({ case_no: 4, project: { short_name: '' } })).toBe('#4');
});

test('screens learn of a comment once the server has saved it', async () => {
  answer = null;
  await expect(addTaskComment(7, 'Hello', 'v4')).rejects.toThrow();
  expect(dispatchEvent).not.toHaveBeenCalled();
  answer = { success: true, data: { id: 1 } };
  await addTaskComment(7, 'Hello', 'v4');
  expect((dispatchEvent.mock.calls[0]![0] as CustomEvent).detail).toEqual({ taskId: 7, source: 'v4', isComment: true });
});

test.each([
  [
    'In <b>web.xml</b>:\n  <port>8080</port>',
    '<p>In &lt;b&gt;web.xml&lt;/b&gt;:</p><p>&nbsp;&nbsp;&lt;port&gt;8080&lt;/port&gt;</p>',
  ],
  ['**Steps**\n- close `<b>`\n```\n<b>8080</b>\n```', '**Steps**\n- close `<b>`\n```\n<b>8080</b>\n```'],
])('of the comment %j, everything is shown', async (typed, body) => {
  answer = { success: true, data: { id: 1 } };
  await addTaskComment(7, typed, 'qd');
  expect(sent[0]!.body).toEqual({ body, mention_ids: [] });
});

test.each([
  ['1. src/__init__.py:1\n   > # count', '<p>1. src/__init__.py:1</p><p>&nbsp;&nbsp;&nbsp;&gt; # count</p>'],
  [
    'See https://a.test/b_(c)?d&e, "http://f.test" (https://g.test/__h__).',
    '<p>See <a href="https://a.test/b_(c)?d&amp;e">https://a.test/b_(c)?d&amp;e</a>, &quot;<a href="http://f.test">http://f.test</a>&quot; (<a href="https://g.test/__h__">https://g.test/__h__</a>).</p>',
  ],
  [
    "HTTPS://X.TEST/it's 'https://ü.test/(a'",
    `<p><a href="HTTPS://X.TEST/it's">HTTPS://X.TEST/it's</a> '<a href="https://ü.test/(a">https://ü.test/(a</a>'</p>`,
  ],
  [
    '请看https://a.test/a。谢谢大家 „https://a.test/b“ “https://a.test/c”',
    '<p>请看<a href="https://a.test/a">https://a.test/a</a>。谢谢大家 „<a href="https://a.test/b">https://a.test/b</a>“ “<a href="https://a.test/c">https://a.test/c</a>”</p>',
  ],
])('of the comment %j, which the app writes, nothing is read as Markdown', async (text, body) => {
  answer = { success: true, data: { id: 1 } };
  await addPlainComment(7, text, 'qd');
  expect(sent[0]!.body).toEqual({ body, mention_ids: [] });
});
