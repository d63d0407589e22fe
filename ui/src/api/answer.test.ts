// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { createElement, type ReactNode } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { useAnswer, useAnswerInSight, useNewest } from './answer.js';
import { isOfTask } from './known-changes.js';
import { InSight } from './poll.js';
import { notifyTaskUpdated } from './tasks.js';
import { saveKeepingRows } from './user-busy.js';

/**
 * A request that the test settles by hand, so that it can choose the order of the answers. `calls`
 * holds them in the order in which they were asked.
 */
interface Call {
  resolve: (value: string) => void;
  reject: (error: Error) => void;
}

afterEach(() => vi.useRealTimers());

test('only the answer for what is shown counts; a reload keeps the old one in sight', async () => {
  const calls: Call[] = [];
  const ask = () => new Promise<string>((resolve, reject) => calls.push({ resolve, reject }));
  const { result, rerender } = renderHook(({ id }) => useAnswer(ask, [id]), { initialProps: { id: 1 } });
  rerender({ id: 2 });
  await act(async () => calls[1]!.resolve('two'));
  // The answer for id 1 comes last. 'two' has already been taken and `underWay` is null, so this
  // question no longer matches and has no effect.
  await act(async () => calls[0]!.resolve('one'));
  expect(result.current).toMatchObject({ value: 'two', error: undefined, loading: false });
  act(() => result.current.reload());
  expect(result.current).toMatchObject({ value: 'two', loading: true });
  // `sentenceOf` cuts off the prefix of the remote call, so only 'Gone.' is shown.
  await act(async () => calls[2]!.reject(new Error("Error invoking remote method 'x': Error: Gone.")));
  expect(result.current).toMatchObject({ value: 'two', error: 'Gone.', loading: false });
  rerender({ id: 3 });
  expect(result.current).toMatchObject({ value: undefined, error: undefined, loading: true });
});

test('a change of `reloadOn` loads again, drops the running request and keeps the value in sight', async () => {
  const calls: Call[] = [];
  const ask = () => new Promise<string>((resolve, reject) => calls.push({ resolve, reject }));
  const { result, rerender } = renderHook(({ reloadOn }) => useAnswer(ask, [], { reloadOn }), { initialProps: { reloadOn: 1 } });
  expect(calls).toHaveLength(1);
  await act(async () => calls[0]!.resolve('first'));
  rerender({ reloadOn: 2 });
  expect(result.current).toMatchObject({ value: 'first', loading: true });
  rerender({ reloadOn: 3 });
  // The subject is the same for both requests, but `reloadOn` has begun a new round, so the second
  // answer is dropped and the first value stays until the third arrives.
  await act(async () => calls[1]!.resolve('second'));
  expect(result.current).toMatchObject({ value: 'first', loading: true });
  await act(async () => calls[2]!.resolve('third'));
  expect(result.current).toMatchObject({ value: 'third', loading: false });
  act(() => result.current.reload());
  await act(async () => calls[3]!.reject(new Error('Asleep.')));
  expect(result.current).toMatchObject({ value: 'third', error: 'Asleep.' });
  rerender({ reloadOn: 4 });
  expect(result.current).toMatchObject({ value: 'third', error: undefined, loading: true }); // the error was about another question
});

// The round starts at 0. The first `begin` makes it 1, and `join` remembers that 1 too. The second
// `begin` makes it 2, which ends both, and unmounting makes it 3, which ends the second.
test('a request is replaced by the next one, and dropped when its component unmounts', () => {
  const { result, unmount } = renderHook(() => useNewest());
  const first = result.current.begin();
  const page = result.current.join();
  expect([first(), page()]).toEqual([true, true]);
  const second = result.current.begin();
  expect([first(), page(), second()]).toEqual([false, false, true]);
  unmount();
  expect(second()).toBe(false);
});

test('what a tab shows is loaded when it comes to the front, unless it is fresh and no change of it is known', async () => {
  vi.useFakeTimers();
  // `asked` counts the requests and is also their answer, so `value` tells which request is in
  // sight.
  let [inSight, asked] = [false, 0];
  const wrapper = ({ children }: { children: ReactNode }) => createElement(InSight, { value: inSight }, children);
  const ask = () => Promise.resolve(++asked);
  const task = { id: 12, source: 'v4' } as const;
  const show = () => useAnswerInSight(ask, [], { isAbout: change => isOfTask(change, task) });
  const { result, rerender } = renderHook(show, { wrapper });
  const wait = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
  // The wrapper reads `inSight` while it renders, so a new value only counts after `rerender`.
  // `wait(0)` then lets the promise of the request settle.
  const turnTo = (shown: boolean) => {
    inSight = shown;
    rerender();
    return wait(0);
  };
  expect(asked).toBe(0);
  await turnTo(true);
  expect(result.current).toMatchObject({ value: 1, loading: false });

  await turnTo(false);
  // Neither change is about the task: one has its number but another source, the other its source
  // but another number. The answer is still fresh, so coming back asks nothing.
  notifyTaskUpdated(12, 'qd');
  notifyTaskUpdated(13, 'v4');
  await turnTo(true);
  expect(asked).toBe(1);
  await turnTo(false);
  // Changes in a hidden tab are only remembered. Twenty of them lead to a single request on
  // return.
  for (let i = 0; i < 20; i++) notifyTaskUpdated(12, 'v4');
  await wait(60_000);
  expect(asked).toBe(1);
  await turnTo(true);
  expect(asked).toBe(2);

  // Focus renews only what is no longer fresh: right after the answer it asks nothing, and at
  // 10,000 ms it does.
  window.dispatchEvent(new Event('focus'));
  await wait(9999);
  expect(asked).toBe(2);
  await wait(1);
  window.dispatchEvent(new Event('focus'));
  await wait(0);
  expect(asked).toBe(3);

  // Two changes shortly after each other are answered by one request.
  notifyTaskUpdated(12, 'v4');
  notifyTaskUpdated(undefined, 'v4');
  await wait(1000);
  expect([asked, result.current.value]).toEqual([4, 4]);

  // Only the clock jumps; no timer fires and no event arrives. The answer must still be renewed
  // within the next ten seconds.
  vi.setSystemTime(Date.now() + 3_600_000); // the computer sleeps for an hour
  await wait(10_000);
  expect(asked).toBe(5);
  // The last request now lies in the future. Its age must not count as fresh until the clock has
  // caught up, and later changes must still be noticed.
  vi.setSystemTime(Date.now() - 7_200_000); // the user sets the clock back
  window.dispatchEvent(new Event('focus'));
  await wait(0);
  expect(asked).toBe(6);
  notifyTaskUpdated(12, 'v4');
  await wait(1000);
  expect(asked).toBe(7);
});

test('a slow answer is shown even if agents write all the time, and is followed by a request for what they wrote since', async () => {
  vi.useFakeTimers();
  let asked = 0;
  // `++asked` is evaluated when the request starts, so the answer carries the number of its
  // request although it arrives 2 seconds later.
  const ask = () => new Promise<number>(done => setTimeout(done, 2000, ++asked));
  const { result } = renderHook(() => useAnswerInSight(ask, [], { isAbout: () => true }));
  // A change every 300 ms for 6 seconds, while an answer takes 2. If each change dropped the
  // running request, no answer would arrive in this time.
  for (let i = 0; i < 20; i++) {
    notifyTaskUpdated(12, 'v4');
    await act(() => vi.advanceTimersByTimeAsync(300));
  }
  expect(result.current.value).toBeGreaterThan(1);
  await act(() => vi.advanceTimersByTimeAsync(5000));
  expect([asked, result.current.value]).toEqual([4, 4]);
});

test('a view that is opened again starts with the last answer about its record, changes it, and loads again', async () => {
  const calls: Call[] = [];
  const ask = () => new Promise<string>((resolve, reject) => calls.push({ resolve, reject }));
  const show = (id: number) => renderHook(() => useAnswerInSight(ask, [id], { keptAs: 'task' }));
  const first = show(1);
  await act(async () => calls[0]!.resolve('one'));
  first.unmount();
  // The component is gone, so `patch` changes the kept answer instead of the state.
  first.result.current.patch(value => `${value}, saved late`);

  // Another id has another cache key and starts empty. Its request is `calls[1]`, so the reopened
  // view owns `calls[2]`.
  expect(show(2).result.current).toMatchObject({ value: undefined, loading: true });
  const { result } = show(1);
  expect(result.current).toMatchObject({ value: 'one, saved late', loading: true });
  act(() => result.current.patch(value => `${value}, changed`));
  expect(result.current).toMatchObject({ value: 'one, saved late, changed', loading: true });
  // The patch has marked this request as stale. Its answer is not shown, as it would undo the
  // change, and `calls[3]` is sent instead.
  await act(async () => calls[2]!.resolve('one'));
  expect(result.current.value).toBe('one, saved late, changed');
  await act(async () => calls[3]!.reject(new Error('Gone.')));
  expect(result.current).toMatchObject({ value: 'one, saved late, changed', error: 'Gone.', loading: false });
});

test('while the user ticks one row after the other, no list is loaded again, but what is beside it is', async () => {
  vi.useFakeTimers();
  const asked = { list: 0, pane: 0 };
  renderHook(() => useAnswerInSight(() => Promise.resolve(++asked.list), [], { isAbout: () => true }));
  // `isBusy` is always false here, so the pane renews while the list waits.
  renderHook(() => useAnswerInSight(() => Promise.resolve(++asked.pane), [], { isAbout: () => true, isBusy: () => false }));
  const wait = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
  await wait(1000);
  // Each tick comes 2.4 seconds after the one before and starts the list's wait anew, while the
  // pane loads after each: 1 + 3 = 4. The list follows once 3.4 seconds have passed without a
  // tick.
  for (let ticks = 0; ticks < 3; ticks++) {
    await saveKeepingRows(async () => notifyTaskUpdated(12, 'v4'));
    await wait(2400);
  }
  expect(asked).toEqual({ list: 1, pane: 4 });
  await wait(1000);
  expect(asked).toEqual({ list: 2, pane: 4 });
});

test('no row moves while the user reads the next one or is about to click it, however slow the server is', async () => {
  vi.useFakeTimers();
  let asked = 0;
  const ask = () => new Promise<number>(done => setTimeout(done, 1000, ++asked));
  const { result } = renderHook(() => useAnswerInSight(ask, [], { isAbout: () => true }));
  const wait = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
  await wait(1000);
  await saveKeepingRows(async () => notifyTaskUpdated(12, 'v4'));
  await wait(3000);
  expect([asked, result.current.value]).toEqual([2, 1]);
  // The second answer is held back while the pointer moves. After the last move, 500 ms of rest
  // are not enough, but 1000 are.
  for (let moves = 0; moves < 4; moves++) {
    window.dispatchEvent(new Event('pointermove'));
    await wait(500);
  }
  expect(result.current.value).toBe(1);
  await wait(500);
  expect(result.current.value).toBe(2);

  // Writing alone delays nothing. A user who has changed a row before expects the others in their places.
  document.body.innerHTML = '<li><input></li><p role="option" tabindex="0"></p>';
  const field = document.querySelector('input')!;
  const choice = document.querySelector('p')!;
  field.focus();
  notifyTaskUpdated(12, 'v4');
  await wait(2000);
  expect(result.current.value).toBe(3);
  await saveKeepingRows(async () => notifyTaskUpdated(12, 'v4'));
  // The check comes before the focus moves on, so the first minute is spent in the field and the
  // second on the option. Either one holds back the request for as long as it has the focus.
  for (const next of [choice, field]) {
    await wait(60_000);
    expect(asked).toBe(3);
    next.focus();
  }
  field.blur();
  await wait(2000); // the click that has closed the field may be meant for another row
  expect(asked).toBe(3);
  await wait(2000);
  expect(result.current.value).toBe(4);

  // The next row is being read, or the pointer or the keyboard was forgotten there.
  document.body.innerHTML = '<button role="checkbox"></button><table><tr><td><button></button></td></tr></table>';
  const [tickBox, cell] = document.querySelectorAll('button');
  // The first case leaves the pointer on the tick box, the second moves it away and leaves the
  // focus in a table row. `dispatchEvent` returns true unless the event was cancelled, so `focus`
  // runs too.
  const next = [
    () => tickBox!.dispatchEvent(new Event('pointermove', { bubbles: true })),
    () => document.body.dispatchEvent(new Event('pointermove', { bubbles: true })) && cell!.focus(),
  ];
  for (const [at, goThere] of next.entries()) {
    goThere();
    await saveKeepingRows(async () => notifyTaskUpdated(12, 'v4'));
    // Unlike a field, these delay the request only for a limited time: it is not sent after 7.5
    // seconds, but is after 8.5. `at` is 0 and then 1, so the count goes from 4 to 5 and from 5 to
    // 6.
    await wait(7500);
    expect(asked).toBe(4 + at);
    await wait(1000);
    expect(asked).toBe(5 + at);
  }
});
