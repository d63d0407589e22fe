// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { WorkspaceSession } from '#contract/agents.js';
import type { ApiRequest } from '#contract/data.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { localSession } from '../../../../dev/local-session.js';
import { KitProvider } from '../../kit/provider.js';
import { ThreadsView } from './ThreadsView.js';

/**
 * Two titles contain "invoices" and one "login", so that a search can keep the selected task or
 * remove it.
 */
const tasks = ['Fix login', 'Export invoices', 'Print invoices'].map((title, index) => ({
  id: index + 1,
  title,
  uniq_id: title,
}));
/**
 * The fake reads this list anew for each request, so a test can replace it to change what the view
 * gets next.
 */
let sessions: WorkspaceSession[];
let linkRefused: boolean;
/**
 * The last part of each requested path, in order.
 */
let asked: string[];
/** In milliseconds. */
let threadsTake: number;

/**
 * A request without `q` matches all tasks, and the match minds capital letters. Paths other than
 * threads and search get an empty object.
 */
function answer({ path, query }: ApiRequest): unknown {
  const found = tasks.filter(({ title }) => title.includes(String(query?.['q'] ?? '')));
  if (path.endsWith('/threads')) return found.map(task => ({ task, session_count: 1 }));
  return path.endsWith('/search') ? found : {};
}

const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
/**
 * The first wait gives a delayed search time to start, and the second lets its answer reach the
 * screen.
 */
async function type(field: HTMLElement, value: string): Promise<void> {
  fireEvent.change(field, { target: { value } });
  await pass(300);
  await pass(0);
}

beforeEach(async () => {
  vi.useFakeTimers();
  [linkRefused, asked, threadsTake] = [false, [], 0];
  // Only the first session should be offered for linking. The others belong to a parent session,
  // already have a task, or were last active 15 days ago. The first has no title of its own and
  // appears as "shop", after its folder.
  sessions = [
    localSession({ uuid: 'loose', cwd: '/code/shop/' }),
    localSession({ title: 'A subagent', parentUuid: 'loose' }),
    localSession({ title: 'On a task', taskRef: 'ALP-4' }),
    localSession({ title: 'Too old', lastEventAt: Date.now() - 15 * 86_400_000 }),
  ];
  fakeQv({
    'agents:sessions': async () => ({ tracking: true, sessions }),
    'api:request': async (request: ApiRequest) => {
      // Noted before the refusal below, so that a refused link is counted too.
      asked.push(request.path.split('/').at(-1)!);
      if (linkRefused && request.path.endsWith('/link')) return { ok: false, status: 404, data: { error: 'No such session.' } };
      // This timer is fake as well, so the answer waits until a test passes the time.
      if (threadsTake && request.path.endsWith('/threads')) await new Promise(answered => setTimeout(answered, threadsTake));
      return { ok: true, status: 200, data: { success: true, data: answer(request) } };
    },
  });
  render(<ThreadsView />, { wrapper: KitProvider });
  // Nothing has been answered yet, so the view must not claim that there is a list to pick from.
  expect(screen.queryByText(/^Pick a task/), 'there is no list yet').toBeNull();
  await pass(0);
});
afterEach(() => {
  // Unmounted while the timers are still fake, so that the view clears its timers on the same
  // clock that set them.
  cleanup();
  vi.useRealTimers();
});

test('the selection stays while the search finds its task, and otherwise moves to the first row', async () => {
  // Throws unless exactly one button is marked as current, so each use also checks that there is a
  // single selection.
  const selected = () => screen.getByRole('button', { current: true }).textContent;
  const search = screen.getByLabelText('Search tasks');
  fireEvent.click(screen.getByRole('button', { name: /Print invoices/ }));
  await type(search, 'invoices');
  expect(selected()).toContain('Print invoices');
  expect(screen.queryByText('Not linked to a task')).toBeNull();
  // The pointer is on the list now, and the selection must move to the first row all the same.
  fireEvent.pointerMove(screen.getByRole('button', { name: /Print invoices/ }));
  await type(search, 'login');
  expect(selected()).toContain('Fix login');
  await type(search, 'nothing');
  screen.getByText('Pick a task to see its AI thread.');
});

test('a session stays in the list when its link is refused, and disappears once it is linked', async () => {
  async function link(): Promise<void> {
    fireEvent.click(screen.getByRole('button', { name: 'Link' }));
    const dialog = within(screen.getByRole('dialog', { name: 'Link "shop" to a task' }));
    await type(dialog.getByRole('textbox'), 'login');
    // Emptied after the search, so that only the requests caused by the clicks remain.
    asked = [];
    const found = dialog.getByRole('button', { name: /Fix login/ });
    fireEvent.click(found);
    // The second click comes before the first link is answered. It must not send another, which is
    // why `asked` holds a single "link" below.
    fireEvent.click(found);
    await pass(0);
  }
  linkRefused = true;
  await link();
  screen.getByText('No such session.');
  expect(asked).toEqual(['link']);
  // The link now succeeds, and the list of threads takes a second to arrive, so that the view can
  // be checked in between.
  [linkRefused, threadsTake] = [false, 1000];
  await link();
  screen.getByRole('button', { name: /Print invoices/ }); // the list keeps its rows, and so its place, while it is read again
  await pass(threadsTake);
  const isOffered = () => screen.queryByText('Not linked to a task') !== null;
  expect(isOffered()).toBe(false);
  expect(asked).toContain('threads');
  // The fake still returns the session without a task. Searching and going back must not bring it
  // into the list again.
  for (const text of ['login', '']) await type(screen.getByLabelText('Search tasks'), text);
  expect(isOffered()).toBe(false);
});

test('while the pointer moves over the sessions, none changes its place when one has worked since', async () => {
  const offered = () =>
    screen.getAllByRole('button', { name: 'Link' }).map(link => link.parentElement!.parentElement!.textContent);
  // Active later than the others, so it belongs at the top once the list may change.
  sessions = [...sessions, localSession({ title: 'At work', lastEventAt: Date.now() + 1000 })];
  await pass(19_500);
  fireEvent.pointerMove(screen.getByRole('button', { name: 'Link' }));
  // 2,400 ms after the pointer moved, the old list still stands. It gives way in the next 100 ms,
  // so the rows are held for up to 2.5 seconds after a movement.
  await pass(2400);
  expect(offered()).toEqual([expect.stringContaining('shop')]);
  await pass(100);
  expect(offered()).toEqual([expect.stringContaining('At work'), expect.stringContaining('shop')]);
});
