// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { fakeQv } from '../../../dev/fake-qv.js';
import { sendFieldEdit, takeLeftEdits } from './field-edits.js';

test.each([
  ['a text without an answer', 0, 'New', ['New']],
  ['a text that met an ended session', 401, 'New', ['New']],
  ['a text that was refused', 500, 'New', []],
  ['a choice', 0, undefined, []],
])('%s is left to the next page as it should be', async (_, status, text, left) => {
  vi.useFakeTimers();
  fakeQv({ 'api:request': async () => ({ ok: false, status, data: null, error: 'Failed.' }) });
  const request = { method: 'PATCH', path: '/scrum/api/tasks/4/title', source: 'qd' } as const;
  await expect(sendFieldEdit('task qd 4', request, text)).rejects.toThrow('Failed.');
  expect(takeLeftEdits()).toEqual([]); // this page still shows it
  vi.runAllTimers();
  expect(takeLeftEdits().map(edit => edit.text)).toEqual(left);
});
