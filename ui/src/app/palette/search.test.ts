// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ApiRequest, ApiResult } from '#contract/data.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { useTaskSearch } from './search.js';

/**
 * Holds the task searches that the hook has sent and the test has not yet answered, in the order
 * of sending. A test calls answer with the tasks to return, or with null to make the request fail.
 */
const searches: { search: unknown; answer: (tasks: unknown) => Promise<void> }[] = [];
beforeEach(() => {
  vi.useFakeTimers();
  searches.length = 0;
  const ok = (data: unknown): ApiResult => ({ ok: true, status: 200, data });
  // Resolving the project is answered at once, while a search stays pending until the test settles
  // it. That lets an old answer arrive after a newer search has begun.
  const api = ({ path, query }: ApiRequest) =>
    path === '/scrum/api/projects/resolve'
      ? Promise.resolve(ok({ id: 11 }))
      : new Promise<ApiResult>((resolve, reject) => {
          // Wrapped in act, so that React has applied the answer before the next expectation reads
          // the hook.
          const answer = (tasks: unknown) =>
            act(async () => (tasks ? resolve(ok({ tasksByGroup: { a: tasks } })) : reject(new Error('Gone.'))));
          searches.push({ search: query?.['search'], answer });
        });
  fakeQv({ 'api:request': api });
});
afterEach(() => vi.useRealTimers());
/**
 * The async variant also lets promise callbacks run between timers. Without it, a request that
 * starts after the delay would not get past resolving the project.
 */
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

const alpha = { uniqId: 'alpha', name: 'Alpha', shortName: 'ALP', source: 'qd' } as const;

test('tasks are searched once the user stops typing, and only the last answer counts', async () => {
  // One letter is below the minimum of two, so no search begins and searching stays false.
  const { result, rerender } = renderHook(({ query }) => useTaskSearch(alpha, query, false), { initialProps: { query: 'l' } });
  expect(result.current).toEqual({ hits: [], searching: false });
  // The pauses of 100 ms are shorter than the delay of 250 ms, so "lo" and "log" are replaced
  // before they are sent.
  for (const query of ['lo', 'log', 'logi']) {
    rerender({ query });
    await pass(100);
  }
  expect(result.current).toEqual({ hits: [], searching: true });
  await pass(250);
  expect(searches.map(({ search }) => search)).toEqual(['logi']);

  rerender({ query: 'login' });
  await pass(250);
  // This answers "logi" after "login" has been sent, so its task must not appear.
  await searches[0]!.answer([{ id: 1 }]);
  expect(result.current.hits).toEqual([]);
  // Ten tasks come back and the limit cuts them to eight: "Login" with id 0, and seven named
  // "Login x".
  await searches[1]!.answer(Array.from({ length: 10 }, (_, id) => ({ id, title: id === 0 ? 'Login' : 'Login x' })));
  expect([result.current.hits.length, result.current.searching]).toEqual([8, false]);

  rerender({ query: 'login x' });
  await pass(250);
  expect([result.current.hits.length, result.current.searching]).toEqual([7, true]); // "Login" no longer fits
  await searches[2]!.answer(null);
  expect(result.current).toEqual({ hits: [], error: 'Gone.', searching: false });
});

test('found tasks push no entry away from the pointer, unless it never rests', async () => {
  const { result, rerender } = renderHook(({ query, others }) => useTaskSearch(alpha, query, others), {
    initialProps: { query: 'lo', others: true },
  });
  // Stands for an entry of the palette. The event bubbles, so a listener on window gets it with
  // the entry as its target.
  document.body.innerHTML = '<p role="option"></p>';
  const move = (at: EventTarget = window) => at.dispatchEvent(new Event('pointermove', { bubbles: true }));
  const found = () => result.current.hits.length;
  // Takes the latest search off the list, so an answer cannot go to the same search twice. The
  // titles fit every query in this test.
  const answer = (tasks: number) => searches.pop()!.answer(Array.from({ length: tasks }, (_, id) => ({ id, title: 'Login' })));
  await pass(250);
  move();
  await answer(1);
  expect(found(), 'nothing was typed').toBe(1);

  // Empties the query first, so that the hits of the previous search are gone and the next one
  // starts from an empty list.
  async function typeAnew(query: string, others: boolean) {
    rerender({ query: '', others });
    await pass(250);
    rerender({ query, others });
    expect(found(), 'the search before has ended').toBe(0);
  }
  await typeAnew('log', false);
  await pass(250);
  move();
  await answer(1);
  expect(found(), 'the list was empty').toBe(1);

  // Now other entries are in the list, and tasks that appear could move them. The two tasks are
  // held back at 2400 ms and are there at 2600 ms.
  await typeAnew('logi', true);
  await pass(250);
  move(document.querySelector('p')!); // many people rest the pointer on an entry before they click it
  await answer(2);
  await pass(2400);
  expect(found()).toBe(0);
  await pass(200);
  expect(found()).toBe(2);

  // The two tasks titled "Login" still fit "login" and stay, so the list is not empty even without
  // other entries.
  rerender({ query: 'login', others: false });
  await pass(250);
  move();
  await answer(3);
  const seen: number[] = [];
  // The pointer moves again every 500 ms and so never rests. The third task is still held back
  // after 2000 ms and shown by 2500 ms, which is the fifth reading.
  for (let i = 0; i < 6; i++) {
    move();
    await pass(500);
    seen.push(found());
  }
  expect(seen).toEqual([2, 2, 2, 2, 3, 3]);
});

test('a task is found by its number, and does not stay for a shorter one', async () => {
  const item = (case_no: number) => ({ id: case_no, key: `ALP-${case_no}`, title: `Task of May ${case_no}` });
  let boardRefuses = false;
  let titled = [12, 5];
  fakeQv({
    'api:request'({ path, query }) {
      // The board answers this one spelling, so each query in the loop below has to be turned into
      // "ALP-12" first.
      const isByKey = path.endsWith('/work-items/search') && query?.['project'] === 'alpha' && query['q'] === 'ALP-12';
      if (boardRefuses && path.endsWith('/search')) return { ok: false, status: 403, error: 'Not for you.' };
      const tasksByGroup = { all: titled.map(id => ({ id, title: `${id} of 12`, case_no: id })) };
      // One object serves two requests: resolving the project reads its id, and the backlog reads
      // tasksByGroup.
      const other = path.endsWith('/search') ? [] : { id: 11, tasksByGroup };
      return { ok: true, status: 200, data: isByKey ? [120, 12].map(item) : other };
    },
  });
  const { result, rerender } = renderHook(({ query }) => useTaskSearch(alpha, query, false), { initialProps: { query: '' } });
  // The board returns 120 and 12, and just the exact number may be taken. The backlog also returns
  // 12 and 5; its 12 has the same id as the numbered task and is dropped, which leaves the board's
  // title first. The last query has full-width digits and a zero-width space.
  for (const query of ['12', '#12', 'ALP-12', 'alp 12', 'alp12', '１２\u200b']) {
    rerender({ query });
    await pass(250);
    expect(
      result.current.hits.map(({ title }) => title),
      query,
    ).toEqual(['Task of May 12', '5 of 12']);
  }
  rerender({ query: 'ALP-1' });
  expect(result.current.hits).toEqual([]);
  await pass(250);
  expect(result.current.hits.map(({ case_no }) => case_no)).toEqual([12, 5]); // by their titles

  boardRefuses = true;
  // The empty query clears the earlier hits. For "12" the board's refusal is then passed over,
  // because the backlog has tasks to show, and 12 appears under its backlog title.
  for (const query of ['', '12']) {
    rerender({ query });
    await pass(250);
  }
  expect(result.current.hits.map(({ title }) => title)).toEqual(['12 of 12', '5 of 12']);
  // With no task from the backlog either, the refusal is reported, as an empty list would claim
  // that there is no such task.
  titled = [];
  rerender({ query: '77' });
  await pass(250);
  expect(result.current, 'the task may exist').toEqual({ hits: [], error: 'Not for you.', searching: false });
});
