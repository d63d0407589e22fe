// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { WorkspaceSession } from '#contract/agents.js';
import type { ApiRequest } from '#contract/data.js';
import { fakeQv } from '../../../../../dev/fake-qv.js';
import { localSession } from '../../../../../dev/local-session.js';
import { KitProvider } from '../../../kit/provider.js';
import { toast } from '../../../kit/toaster.js';
import { useWorkbench } from '../../../stores/workbench.js';
import { TaskAgentBoard } from '../tasks/TaskAgentBoard.js';
import { WorkspaceBoard } from './WorkspaceBoard.js';
import { readStored } from '../../../stores/stored-values.js';

/**
 * The same task serves as search result, as resolved link and on the board's card.
 */
const item = { id: 4, uniq_id: 'task-4', key: 'ALP-4', title: 'Fix login', project_name: 'Alpha', project_uniq_id: 'p-alpha' };
/**
 * Shared by all tests, so one that changes it has to put it back.
 */
const own = { uuid: 'own', user_id: 7, status: 'working' };
/**
 * User 8 is known as Bo Ray, even with the id given as a string. User 99 is in no list and appears
 * as "Someone".
 */
const others: { uuid: string; user_id: unknown; status: string; purpose: string; last_event_at?: string }[] = [
  { uuid: 'review', user_id: '8', status: 'working', purpose: 'review' },
  { uuid: 'failed', user_id: 99, status: 'error', purpose: 'qa' },
];

/** Null makes the read fail. */
let sessions: WorkspaceSession[] | null;
/**
 * The paths of the API requests in the order they were sent, including those that fail.
 */
let asked: string[];

/**
 * Chooses by the end of the path; anything else gets the board, in which the scope `mine` leaves
 * out the others' sessions.
 */
function answer({ path, query }: ApiRequest): unknown {
  if (path.endsWith('/search')) return [item];
  if (path.endsWith('/resolve')) return { 'task-4': item };
  if (path.endsWith('/link')) return {};
  const cards = [{ task: { ...item, case_no: 4 }, sessions: query?.['scope'] === 'mine' ? [own] : [own, ...others] }];
  return { project: { short_name: 'ALP' }, users: { 8: { id: 8, name: 'Bo Ray' } }, cards };
}

/**
 * Moves the fake clock and lets pending promises settle within `act`. With 0 it only delivers
 * answers that are already due.
 */
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const lane = (name: string) => screen.getByRole('region', { name });
async function open(): Promise<void> {
  render(<WorkspaceBoard modeSwitch={null} />, { wrapper: KitProvider });
  await pass(0);
}

// The fake clock has to be in place before anything renders, or the polls would run on real time.
beforeEach(() => {
  vi.useFakeTimers();
  globalThis.qvStored = {};
  [sessions, asked] = [[], []];
  useWorkbench.setState({ project: { uniqId: 'p-alpha', name: 'Alpha', shortName: 'ALP', source: 'qd' }, resumeTarget: null });
  fakeQv({
    'agents:sessions': async () => (sessions ? { tracking: true, sessions } : Promise.reject(new Error('Broken.'))),
    'api:request': async (request: ApiRequest) => {
      asked.push(request.path.replace('/agent-board/api/', ''));
      // Makes the server refuse just the session named `unsynced`.
      if (request.path.includes('unsynced')) return { ok: false, status: 404, data: { error: 'No such session.' } };
      return { ok: true, status: 200, data: { success: true, data: answer(request) } };
    },
  });
});
// Unmounts while the fake clock is still installed, so that the timers set on it are also cleared
// on it.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test('a card lists its newest three sessions, and offers to resume only those that can be', async () => {
  // 3599 seconds is one short of an hour, so a minute later the text must turn from 59m to 1h. At
  // 50 hours the text stays at 2d.
  const ago = (seconds: number) => Date.now() - seconds * 1000;
  sessions = [
    localSession({ uuid: 'a', cli: 'codex', resumeId: 'r', title: 'Busy', status: 'working' }),
    localSession({ cli: 'opencode', resumeId: 'r', title: 'Other tool', lastEventAt: ago(3599) }),
    localSession({ lastEventAt: ago(50 * 3600) }),
    localSession({ lastEventAt: ago(60 * 3600) }),
    localSession({ parentUuid: 'a' }),
  ];
  await open();
  const lines = () => screen.getAllByRole('listitem').map(line => line.textContent);
  // The session of 60 hours ago is the fourth and only counted, and the one with a parent counts
  // as a subagent.
  expect(lines()).toEqual(['Busynow', 'Other tool59m', 'Agent session2d']);
  screen.getByText('1 more sessions, 1 subagents');
  // This query throws if there is more than one button, so it also proves that the other lines
  // offer none, not even the one with a `resumeId`.
  fireEvent.click(within(screen.getByRole('list')).getByRole('button'));
  expect(useWorkbench.getState().resumeTarget).toMatchObject({ uuid: 'a', toolId: 'codex', fork: true });
  await pass(60_000);
  expect(lines()).toEqual(['Busy1m', 'Other tool1h', 'Agent session2d']);
});

test('a failed read keeps the cards, and a card that a poll moves to another lane keeps the focus', async () => {
  sessions = [localSession()];
  await open();
  act(() => screen.getByRole('article').focus());
  // From here the read is rejected, and the next poll after 5 seconds notices it.
  sessions = null;
  await pass(5000);
  screen.getByText('Could not read agent sessions on this computer.');
  within(lane('In progress')).getByRole('article');
  sessions = [localSession({ status: 'done' })];
  await pass(5000);
  expect(screen.queryByRole('alert')).toBeNull();
  // The focus must be on the card in its new lane, not lost with its old place.
  expect(document.activeElement).toBe(within(lane('Done')).getByRole('article'));
});

test('the cards keep their places while the pointer moves over them', async () => {
  const work = (branch: string, ago: number) => localSession({ branch, lastEventAt: Date.now() - ago });
  const shown = () => screen.getAllByRole('article').map(card => card.getAttribute('aria-label'));
  sessions = [work('first', 0), work('second', 5)];
  await open();
  await pass(4500);
  // The pointer moves at 4.5 s, and the poll at 5 s brings the new order, which must wait.
  fireEvent.pointerMove(lane('In progress'));
  sessions = [work('second', 0), work('first', 5)];
  await pass(900);
  // This second move, at 5.4 s, starts the wait anew. Counted from the first, it would end at 5.5
  // s, yet the old order still stands at 6.3 s and gives way at 6.4 s, one second after the last
  // move.
  fireEvent.pointerMove(lane('Pinned'));
  await pass(900);
  expect(shown()).toEqual(['first', 'second']);
  await pass(100);
  expect(shown()).toEqual(['second', 'first']);
});

test('so do the cards of the team, which show at once when the user turns to them', async () => {
  const shown = () =>
    screen.getAllByRole('button', { name: /Fix login/ }).map(card => /Bo Ray|Someone/.exec(card.textContent)?.[0]);
  const [review, failed] = others;
  // `others` is shared between tests, so the original entries are put back even if this one fails.
  onTestFinished(() => void others.splice(0, 2, review!, failed!));
  // Puts both sessions into the review lane, where the later event comes first.
  others.splice(0, 2, { ...review!, purpose: 'qa', last_event_at: '2' }, { ...failed!, status: 'working', last_event_at: '1' });
  await open();
  // A move just before the switch must not delay the first team cards.
  fireEvent.pointerMove(lane('In review'));
  fireEvent.click(screen.getByRole('radio', { name: 'Team' }));
  await pass(0);
  expect(shown()).toEqual(['Bo Ray', 'Someone']);
  await pass(29_500);
  // Half a second before the team's poll at 30 s. The new order is due a second after this move,
  // so not yet at 900 ms.
  fireEvent.pointerMove(lane('In review'));
  others[1]!.last_event_at = '3';
  await pass(900);
  expect(shown()).toEqual(['Bo Ray', 'Someone']);
  await pass(100);
  expect(shown()).toEqual(['Someone', 'Bo Ray']);
});

test('the same goes for the rows of the Tasks mode', async () => {
  const rows = () => [...document.querySelectorAll<HTMLElement>('[data-session]')];
  const shown = () => rows().map(row => row.dataset['session']);
  render(<TaskAgentBoard modeSwitch={null} />, { wrapper: KitProvider });
  await pass(19_500);
  // The next poll, at 20 s, reads this and would lift the row to the top.
  own.status = 'needs_attention';
  onTestFinished(() => void (own.status = 'working'));
  fireEvent.pointerMove(rows()[0]!);
  // The wait is longer in this mode: the rows still stand after 2.4 seconds and move after 2.5.
  await pass(2400);
  expect(shown()).toEqual(['failed', 'own', 'review']);
  await pass(100);
  expect(shown()).toEqual(['own', 'failed', 'review']);
});

test('a link that the server has saved only in part is reported as such, and applies on this computer', async () => {
  const warning = vi.spyOn(toast, 'warning');
  // One branch makes these a single workspace. The third is a subagent, so only two sessions are
  // to be linked.
  sessions = [{ uuid: 'a' }, { uuid: 'unsynced' }, { parentUuid: 'a' }].map(given => localSession({ ...given, branch: 'x' }));
  await open();
  fireEvent.click(screen.getByRole('button', { name: 'Link to a task, story or epic' }));
  // One letter between spaces starts no search, and `lo` is replaced after 200 ms, before its
  // search is due. Only `log` rests long enough, which leaves a single search in `asked`.
  for (const value of [' l ', 'lo', 'log']) {
    fireEvent.change(within(screen.getByRole('dialog')).getByRole('textbox'), { target: { value } });
    await pass(value === 'lo' ? 200 : 300);
  }
  fireEvent.click(screen.getByRole('button', { name: /Fix login/ }));
  await pass(0);
  // Leaves time for a repeated link request, which would show up in `asked`.
  await pass(15_000);
  expect(warning.mock.lastCall?.[0]).toMatch(/^Linked 1 of 2 sessions to ALP-4\./);
  screen.getByText('ALP-4 Fix login');
  // The link is stored for the whole workspace, although the server took only one of its two
  // sessions.
  expect(readStored('qv.workspaceBoard')).toContain('"/code/shop|x":"task-4"');
  expect(asked).toEqual(['work-items/search', 'sessions/a/link', 'sessions/unsynced/link', 'work-items/resolve']);
});

test("Team adds the others' sessions, and sends no request for a v4 project", async () => {
  sessions = [localSession()];
  await open();
  // The user's own sessions come from this computer, so no API request is needed before Team is
  // chosen.
  expect(asked).toEqual([]);
  fireEvent.click(screen.getByRole('radio', { name: 'Team' }));
  await pass(0);
  // One local session and two of the others. The `own` session in the server's answer is not
  // added.
  screen.getByText('3 total');
  within(lane('In review')).getByText('Bo Ray');
  within(lane('Done')).getByText('Someone');
  sessions = [];
  await pass(5000);
  screen.getByText('2 total');
  // The hint for an empty board must stay away while teammates' cards are shown, even with no
  // local session left.
  expect(screen.queryByText(/^No agent sessions yet/)).toBeNull();

  asked = [];
  act(() => void useWorkbench.setState({ project: { uniqId: 'p-vega', name: 'Vega', shortName: 'VEG', source: 'v4' } }));
  // Long enough for two of the team's polls, so a request that is merely late would be caught as
  // well.
  await pass(60_000);
  screen.getByText('0 total');
  screen.getByText(/^No agent sessions yet/);
  expect(asked).toEqual([]);
});
