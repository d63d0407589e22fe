// @vitest-environment happy-dom
import { act, cleanup, renderHook, waitFor } from '@testing-library/react';
import { useEffect } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import type { ApiRequest } from '#contract/data.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { openTab } from '../../../../dev/stories/open-tab.js';
import type { Choose } from '../../../../dev/stories/random.js';
import { tellStories, type Always } from '../../../../dev/stories/tell-stories.js';
import { onPageEvent } from '../../api/page-events.js';
import { isUserBusy, markUserBusy } from '../../api/user-busy.js';
import { toast } from '../../kit/toaster.js';
import type { TodoItem } from './todos.js';
import { useTodos } from './use-todos.js';

// Unmounts the hooks and restores real timers, so that neither reaches into the next test.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

// Item 3 is opened elsewhere before the clearing starts, and item 2 is opened here while the
// deletion of item 1 is held up. Only item 1 may be deleted.
test('an item that is opened again before or while the completed ones are cleared is not deleted', async () => {
  const deleted: string[] = [];
  // Replaced at once by the resolver, since a promise runs its executor synchronously. Calling it
  // lets the held deletion answer.
  let release = () => {};
  const held = new Promise<void>(resolve => (release = resolve));
  let elsewhere = false;
  const item = (id: number) => ({ id, label: `Item ${id}`, is_completed: true, position: id });
  fakeQv({
    'api:request': async ({ method, path, body }: ApiRequest) => {
      // Item 3 is completed in the first answer and open in those given after `elsewhere` is set.
      if (method === 'GET') return { ok: true, status: 200, data: [item(1), item(2), { ...item(3), is_completed: !elsewhere }] };
      if (method === 'PATCH') return { ok: true, status: 200, data: { ...item(2), ...(body as object) } };
      // Noted before the wait, so the test can tell that a deletion has begun while its answer is
      // still held.
      deleted.push(path);
      await held;
      return { ok: true, status: 200, data: null };
    },
  });
  const { result } = renderHook(useTodos);
  await waitFor(() => expect(result.current.completed).toHaveLength(3));
  elsewhere = true; // somebody opens the third one on another computer
  // Not awaited: the clearing cannot finish before `release` is called further down, so waiting
  // here would hang.
  act(() => void result.current.clearCompleted());
  await waitFor(() => expect(deleted).toHaveLength(1));
  // Happens while the first deletion is under way, so the clearing has to notice the change before
  // it gets to this item.
  await act(() => result.current.tick(result.current.completed[1]!));
  release();
  await waitFor(() => expect(result.current.clearing).toBe(false));
  // Checked only after the clearing has ended, when a wrong deletion of item 2 or 3 would have
  // been recorded as well.
  expect(deleted).toEqual(['/scrum/api/todos/1']);
});

// Items are sorted by an earlier version of themselves while the user is busy. This covers a list
// that has no earlier version yet because it opened in that state.
test('a list that opens while the user is busy in another list keeps its places from the first tick on', async () => {
  const item = (id: number) => ({ id, label: `Item ${id}`, is_completed: false, position: id });
  fakeQv({
    'api:request': async ({ method, body }: ApiRequest) => ({
      ok: true,
      status: 200,
      data: method === 'GET' ? [item(1), item(2)] : { ...item(1), ...(body as object) },
    }),
  });
  // Has to come before the hook is rendered, so that the list already loads while the user is
  // busy.
  markUserBusy();
  const { result } = renderHook(useTodos);
  await waitFor(() => expect(result.current.open).toHaveLength(2));
  await act(() => result.current.tick(result.current.open[0]!));
  // The ticked item is done but still comes first among the open ones, so no row has moved.
  expect(result.current.open).toMatchObject([{ id: 1, is_completed: true }, { id: 2 }]);
});

// Runs once for each order in which the two answers can arrive.
test.each([
  ['label', 'is_completed'],
  ['is_completed', 'label'],
])('an item that is corrected and ticked at once keeps both if the answer about its %s comes first', async (...order) => {
  const item = { id: 1, label: 'Old', is_completed: false, completed_at: null, position: 1 };
  // Holds back the answers to the changes, by the name of the field each one sends, so the test
  // decides which comes first.
  const give: Record<string, () => void> = {};
  fakeQv({
    'api:request': ({ method, body }: ApiRequest) =>
      new Promise(resolve => {
        // Each answer is from before the other change.
        const answer = () =>
          resolve({ ok: true, status: 200, data: method === 'GET' ? [item] : { ...item, ...(body as object) } });
        // The list is answered at once, and a change only when the test calls its entry in `give`.
        if (method === 'GET') answer();
        else give[Object.keys(body as object)[0]!] = answer;
      }),
  });
  const { result } = renderHook(useTodos);
  await waitFor(() => expect(result.current.items).toHaveLength(1));
  // Taken before both changes, so the tick is made with an item that still has the old label.
  const [shown] = result.current.items!;
  act(() => void result.current.rename(shown!, 'New'));
  act(() => void result.current.tick(shown!));
  // Both requests must be waiting before either is answered, or the changes would not overlap.
  await waitFor(() => expect(Object.keys(give)).toHaveLength(2));
  // The answer about the label says 'New' and not completed, the one about the tick says 'Old' and
  // completed. Taking over either answer whole would undo the other change.
  for (const field of order) await act(async () => give[field]!());
  expect(result.current.items).toMatchObject([{ label: 'New', is_completed: true }]);
});

// Mixes changes by the user with changes elsewhere, and records in `entered` what the user should
// still see. The rules in `always` compare the visible rows with that record, and the final check
// compares the list with the server's.
test('stories of to-dos that the user changes on two computers at once', async () => {
  // Lets `enter` recognise a refused change by the error toast it causes.
  const errors = vi.spyOn(toast, 'error');
  await tellStories(servers => {
    const { todos } = servers.qd.world;
    const blank = { user_id: 7, is_completed: false, completed_at: null, created: '2026-05-10T12:00:00Z' };
    // Goes up with each added to-do, so later ones sort after earlier ones.
    let position = 0;
    const addElsewhere = () => `To-do ${todos.add({ ...blank, label: 'New', position: ++position }).id} is added elsewhere.`;
    while (todos.size < 6) addElsewhere();

    /** What the user has entered, by field and id, until it is refused or changed elsewhere. */
    const entered = new Map<string, string | boolean>();
    // Wraps the hook so that the record is emptied when an answer is lost. The effect returns what
    // `onPageEvent` returns, as its cleanup.
    const tab = openTab(() => {
      // The user is told that the change may not have been saved, and sees the old state until the list has loaded again.
      useEffect(() => onPageEvent('qv:answer-lost', () => entered.clear()), []);
      return useTodos();
    });
    // Records the value before the save has finished, because the list must show it from then on.
    // If more error toasts exist afterwards than before, the change counts as refused and the
    // record is dropped.
    async function enter(field: string, value: boolean, save: Promise<void>): Promise<void> {
      const known = errors.mock.calls.length;
      entered.set(field, value);
      await save;
      if (errors.mock.calls.length > known) entered.delete(field);
    }

    function tick(choose: Choose): string | undefined {
      const { items = [], sending, tick } = tab.list();
      // Items with a change under way are left out, so a story does not tick the same item twice
      // at once.
      const item = choose(items.filter(({ id }) => !sending.has(id)));
      if (!item) return;
      void enter(`is_completed ${item.id}`, !item.is_completed, tick(item));
      return `The user ${item.is_completed ? 'opens' : 'ticks'} to-do ${item.id}.`;
    }
    function correct(choose: Choose): string | undefined {
      const { items = [], rename } = tab.list();
      const item = choose(items);
      if (!item) return;
      const [field, label] = [`label ${item.id}`, `${item.label}, corrected`];
      entered.delete(field); // until it is saved, only the inline field shows it
      // Recorded only if the server still has this very text, since it may have been changed or
      // deleted elsewhere before the answer came.
      const showSaved = () => todos.get(item.id)?.label === label && entered.set(field, label);
      // A rejected rename needs no clean-up here, because the record was already removed above.
      // The empty handler keeps it from becoming an unhandled rejection.
      rename(item, label).then(showSaved, () => {});
      return `The user corrects to-do ${item.id}.`;
    }
    function remove(choose: Choose): string | undefined {
      const { items = [], remove } = tab.list();
      const item = choose(items);
      if (!item) return;
      void enter(`deleted ${item.id}`, true, remove(item));
      return `The user deletes to-do ${item.id}.`;
    }
    function changeElsewhere(choose: Choose): string | undefined {
      const [item, how] = [choose([...todos]), choose(['corrected', 'ticked or opened', 'deleted'])];
      if (!item) return;
      if (how === 'deleted') todos.remove(item.id);
      else if (how === 'corrected') item.label += ', changed';
      else item.is_completed = !item.is_completed;
      // The user's own value no longer has to hold once somebody else has changed the same field.
      // A correction frees only the label, so an earlier tick must still be kept.
      entered.delete(`${how === 'corrected' ? 'label' : 'is_completed'} ${item.id}`);
      return `To-do ${item.id} is ${how} elsewhere.`;
    }

    // Open rows come before completed ones, as in the view, so a row that changes section also
    // changes its place here.
    function look() {
      const { open, completed } = tab.list();
      return { rows: [...open, ...completed], isBusy: isUserBusy() };
    }
    type View = ReturnType<typeof look>;
    // A field without a record gives undefined, which is in the list and passes. With 'label 3'
    // recorded as 'New', row 3 passes only if its label is 'New'.
    const isAsEntered =
      (field: 'label' | 'is_completed') =>
      ({ rows }: View) =>
        rows.every(item => [undefined, item[field]].includes(entered.get(`${field} ${item.id}`)));
    const always: Always<View> = {
      'a corrected to-do keeps its new text': isAsEntered('label'),
      'a to-do stays done or open, as the user has left it': isAsEntered('is_completed'),
      'a deleted to-do does not come back': ({ rows }) => !rows.some(({ id }) => entered.has(`deleted ${id}`)),
      'no row moves under the hand': (now, before) => {
        // Rows that the user has deleted may go, so they are not expected. With rows 1, 2, 3
        // before and 2 deleted, this is 1, 3.
        const was = before.rows.flatMap(({ id }) => (entered.has(`deleted ${id}`) ? [] : [id]));
        // New rows are ignored, but the old ones must all be there in the same order: 1, 4, 3
        // gives 1, 3 and passes, while 3, 1 fails.
        const is = now.rows.flatMap(({ id }) => (was.includes(id) ? [id] : []));
        // Applies only if the user was busy at both looks. Otherwise the list is free to sort
        // itself again.
        return !now.isBusy || !before.isBusy || is.join() === was.join();
      },
    };
    // Compares the id, label and state in list order. Times and positions are not part of the
    // comparison.
    const textOf = ({ id, label, is_completed }: Omit<TodoItem, 'created'>) => `${id} ${label} ${is_completed}`;
    return {
      tab,
      byUser: [tick, tick, correct, correct, remove],
      byOthers: [addElsewhere, changeElsewhere, changeElsewhere],
      look,
      always,
      atTheEnd: {
        'the list is as on the server': () => tab.list().items?.map(textOf).join() === [...todos].map(textOf).join(),
      },
    };
  });
});
