// @vitest-environment happy-dom
import { act, renderHook, waitFor } from '@testing-library/react';
import { expect, test } from 'vitest';
import type { ApiRequest } from '#contract/data.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { markUserBusy } from '../../api/user-busy.js';
import { useTodos } from './use-todos.js';

test('an item that is opened again before or while the completed ones are cleared is not deleted', async () => {
  const deleted: string[] = [];
  let release = () => {};
  const held = new Promise<void>(resolve => (release = resolve));
  let elsewhere = false;
  const item = (id: number) => ({ id, label: `Item ${id}`, is_completed: true, position: id });
  fakeQv({
    'api:request': async ({ method, path, body }: ApiRequest) => {
      if (method === 'GET') return { ok: true, status: 200, data: [item(1), item(2), { ...item(3), is_completed: !elsewhere }] };
      if (method === 'PATCH') return { ok: true, status: 200, data: { ...item(2), ...(body as object) } };
      deleted.push(path);
      await held;
      return { ok: true, status: 200, data: null };
    },
  });
  const { result } = renderHook(useTodos);
  await waitFor(() => expect(result.current.completed).toHaveLength(3));
  elsewhere = true; // somebody opens the third one on another computer
  act(() => void result.current.clearCompleted());
  await waitFor(() => expect(deleted).toHaveLength(1));
  await act(() => result.current.tick(result.current.completed[1]!));
  release();
  await waitFor(() => expect(result.current.clearing).toBe(false));
  expect(deleted).toEqual(['/scrum/api/todos/1']);
});

test('a list that opens while the user is busy in another list keeps its places from the first tick on', async () => {
  const item = (id: number) => ({ id, label: `Item ${id}`, is_completed: false, position: id });
  fakeQv({
    'api:request': async ({ method, body }: ApiRequest) => ({
      ok: true,
      status: 200,
      data: method === 'GET' ? [item(1), item(2)] : { ...item(1), ...(body as object) },
    }),
  });
  markUserBusy();
  const { result } = renderHook(useTodos);
  await waitFor(() => expect(result.current.open).toHaveLength(2));
  await act(() => result.current.tick(result.current.open[0]!));
  expect(result.current.open).toMatchObject([{ id: 1, is_completed: true }, { id: 2 }]);
});

test.each([
  ['label', 'is_completed'],
  ['is_completed', 'label'],
])('an item that is corrected and ticked at once keeps both if the answer about its %s comes first', async (...order) => {
  const item = { id: 1, label: 'Old', is_completed: false, completed_at: null, position: 1 };
  const give: Record<string, () => void> = {};
  fakeQv({
    'api:request': ({ method, body }: ApiRequest) =>
      new Promise(resolve => {
        // Each answer is from before the other change.
        const answer = () =>
          resolve({ ok: true, status: 200, data: method === 'GET' ? [item] : { ...item, ...(body as object) } });
        if (method === 'GET') answer();
        else give[Object.keys(body as object)[0]!] = answer;
      }),
  });
  const { result } = renderHook(useTodos);
  await waitFor(() => expect(result.current.items).toHaveLength(1));
  const [shown] = result.current.items!;
  act(() => void result.current.rename(shown!, 'New'));
  act(() => void result.current.tick(shown!));
  await waitFor(() => expect(Object.keys(give)).toHaveLength(2));
  for (const field of order) await act(async () => give[field]!());
  expect(result.current.items).toMatchObject([{ label: 'New', is_completed: true }]);
});
