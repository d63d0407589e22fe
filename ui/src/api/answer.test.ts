// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { useAnswer, useNewest } from './answer.js';

interface Call {
  resolve: (value: string) => void;
  reject: (error: Error) => void;
}

test('only the answer about what is shown counts; a reload keeps the old one in sight', async () => {
  const calls: Call[] = [];
  const ask = () => new Promise<string>((resolve, reject) => calls.push({ resolve, reject }));
  const { result, rerender } = renderHook(({ id }) => useAnswer(ask, [id]), { initialProps: { id: 1 } });
  rerender({ id: 2 });
  await act(async () => calls[1]!.resolve('two'));
  await act(async () => calls[0]!.resolve('one'));
  expect(result.current).toMatchObject({ value: 'two', error: undefined, loading: false });
  act(() => result.current.reload());
  expect(result.current).toMatchObject({ value: 'two', loading: true });
  await act(async () => calls[2]!.reject(new Error("Error invoking remote method 'x': Error: Gone.")));
  expect(result.current).toMatchObject({ value: 'two', error: 'Gone.', loading: false });
  rerender({ id: 3 });
  expect(result.current).toMatchObject({ value: undefined, error: undefined, loading: true });
});

test('a change of `reloadOn` asks again, drops the answer under way and keeps the value in sight', async () => {
  const calls: Call[] = [];
  const ask = () => new Promise<string>((resolve, reject) => calls.push({ resolve, reject }));
  const { result, rerender } = renderHook(({ reloadOn }) => useAnswer(ask, [], { reloadOn }), { initialProps: { reloadOn: 1 } });
  expect(calls).toHaveLength(1);
  await act(async () => calls[0]!.resolve('first'));
  rerender({ reloadOn: 2 });
  expect(result.current).toMatchObject({ value: 'first', loading: true });
  rerender({ reloadOn: 3 });
  await act(async () => calls[1]!.resolve('second'));
  expect(result.current).toMatchObject({ value: 'first', loading: true });
  await act(async () => calls[2]!.resolve('third'));
  expect(result.current).toMatchObject({ value: 'third', loading: false });
});

test('a request is overtaken by the next one and by the end of its component', () => {
  const { result, unmount } = renderHook(() => useNewest());
  const first = result.current.begin();
  const page = result.current.join();
  expect([first(), page()]).toEqual([true, true]);
  const second = result.current.begin();
  expect([first(), page(), second()]).toEqual([false, false, true]);
  unmount();
  expect(second()).toBe(false);
});
