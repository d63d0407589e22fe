// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import type { ApiResult } from '#contract/data.js';
import { fakeQv } from '../../../dev/fake-qv.js';
import { sendFieldEdit, takeLeftEdits } from './field-edits.js';

test.each([
  ['a text without an answer', 0, 'New', ['New']],
  ['a text that met an ended session', 401, 'New', ['New']],
  ['a text that was refused', 500, 'New', []],
  ['a choice', 0, undefined, []],
])('%s is left to the next page only if it should be', async (_, status, text, left) => {
  vi.useFakeTimers();
  fakeQv({ 'api:request': async () => ({ ok: false, status, data: null, error: 'Failed.' }) });
  const request = { method: 'PATCH', path: '/scrum/api/tasks/4/title', source: 'qd' } as const;
  await expect(sendFieldEdit('task qd 4', request, text)).rejects.toThrow('Failed.');
  expect(takeLeftEdits()).toEqual([]); // this page still shows it
  vi.runAllTimers();
  expect(takeLeftEdits().map(edit => edit.text)).toEqual(left);
});

test('what is entered in one field reaches the server in order, even after a refusal', async () => {
  const answers: ((answer: ApiResult) => void)[] = [];
  const asked: unknown[] = [];
  fakeQv({
    'api:request': ({ body }: { body?: unknown }) => {
      asked.push(body);
      return new Promise(resolve => answers.push(resolve));
    },
  });
  const send = (field: string, body: string) =>
    sendFieldEdit('task qd 5', { method: 'PATCH', path: `/scrum/api/tasks/5/${field}`, body, source: 'qd' }, body);
  const first = send('title', 'First').catch(() => 'refused');
  const second = send('title', 'Second');
  void send('estimate', '2:30');
  await vi.waitFor(() => expect(asked).toEqual(['First', '2:30']));
  answers[0]!({ ok: false, status: 400, data: null, error: 'Refused.' });
  expect(await first).toBe('refused');
  await vi.waitFor(() => expect(asked).toEqual(['First', '2:30', 'Second']));
  answers[2]!({ ok: true, status: 200, data: 'saved' });
  expect(await second).toBe('saved');
});
