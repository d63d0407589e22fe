// @vitest-environment happy-dom
import { act, fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import type { UpdateState } from '#contract/update.js';
import { fakeQv } from '../../../dev/fake-qv.js';
import { KitProvider } from '../kit/provider.js';
import { UpdateToast, runningWorkSentence } from './UpdateToast.js';

// An unknown state gives no sentence, while known zeros give a reassuring one. Otherwise a count
// of zero drops out: 2 terminals, 1 chat and 0 unfinished name only the first two.
test.each([
  [undefined, ''],
  [{ terminals: 0, chats: 0, unfinished: 0 }, 'Nothing is running, so no work will be interrupted.'],
  [{ terminals: 0, chats: 0, unfinished: 1 }, 'Updating stops 1 commit, push or upload.'],
  [{ terminals: 2, chats: 1, unfinished: 0 }, 'Updating stops 2 running terminals and 1 Home chat turn.'],
  [
    { terminals: 1, chats: 1, unfinished: 2 },
    'Updating stops 1 running terminal, 1 Home chat turn and 2 commits, pushes or uploads.',
  ],
])('%j', (running, sentence) => expect(runningWorkSentence(running)).toBe(sentence));

test('the toast shows a ready update by itself, and the rest only when the user asked for it', async () => {
  let push!: (state: UpdateState) => void;
  // Set anew by each install call, so it must be called after the press that it is to settle.
  let endInstall!: (problem?: Error) => void;
  // The mock counts a call before it runs the function, so the first answer is 1 terminal and the
  // second is 2. The number in the toast thus shows how often it has asked.
  const running = vi.fn(async () => ({ chats: 0, terminals: running.mock.calls.length, unfinished: 0 }));
  // The handler reads `state` only when it is called, so the constant may be declared further
  // down.
  const main = fakeQv({
    'update:state': () => state({ status: 'ready' }),
    'update:running': running,
    'update:install': () => new Promise((done, fail) => (endInstall = problem => (problem ? fail(problem) : done()))),
  });
  push = next => main.push('update:state', next);
  const state = (change: Partial<UpdateState>): UpdateState => ({
    status: 'idle',
    version: '1.2.0',
    percent: 0,
    notes: 'Fixes',
    error: null,
    ...change,
  });
  const pushState = (change: Partial<UpdateState>) => act(async () => push(state(change)));
  // A query, not a get, since a closed toast has no heading and must yield undefined instead of
  // throwing.
  const title = () => screen.queryByRole('heading')?.textContent;
  const button = (name: string) => screen.getByRole('button', { name });
  const press = (name: string) => act(async () => fireEvent.click(button(name)));

  render(<UpdateToast />, { wrapper: KitProvider });
  // Lets the answers to the first requests arrive and render.
  await act(async () => {});
  expect(title()).toBe('Update Available');
  expect(screen.getByText('Updating stops 1 running terminal.')).toBeTruthy();
  // Work that has started since then counts, too.
  await act(async () => fireEvent.pointerEnter(button('Update').closest('footer')!.parentElement!));
  expect(screen.getByText('Updating stops 2 running terminals.')).toBeTruthy();

  // The user may want to save something first.
  for (const problem of [new Error(), undefined]) {
    await press('Update');
    expect(button('Restarting...')).toHaveProperty('disabled', true);
    // The first round rejects the install and the second resolves it. Either way the button must
    // work again.
    await act(async () => endInstall(problem));
    expect(button('Update')).toHaveProperty('disabled', false);
  }

  await press('Close');
  await pushState({ status: 'ready' });
  expect(title()).toBeUndefined();
  await pushState({ status: 'ready', reveal: true });
  expect(title()).toBe('Update Available');

  await press('Close');
  await pushState({ status: 'downloading', version: '1.3.0', percent: 40 });
  expect(title()).toBeUndefined();
  await pushState({ status: 'downloading', version: '1.3.0', percent: 41, reveal: true });
  expect(screen.getByText('Downloading Quorvel v1.3.0... 41%')).toBeTruthy();
  // Neither this push nor the next has `reveal`, as `state` starts from the defaults each time.
  // The toast stays open because the user revealed it at 41%.
  await pushState({ status: 'error', version: '1.3.0' });
  expect(screen.getByText('The update could not be downloaded.')).toBeTruthy();
  await pushState({ status: 'ready', version: '1.3.0' });
  expect(button('Update')).toHaveProperty('disabled', false);
});
