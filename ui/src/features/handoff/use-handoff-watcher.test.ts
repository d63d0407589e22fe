// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { WorkspaceSession } from '#contract/agents.js';
import type { ApiRequest } from '#contract/data.js';
import { handoffItemText, type HandoffState } from '#contract/handoff-text.js';
import type { QaStatus } from '#contract/qa.js';
import type { WorkbenchInfo } from '#contract/shell.js';
import type { TaskGitAnswer } from '#contract/taskgit.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { localSession } from '../../../../dev/local-session.js';
import { toast } from '../../kit/toaster.js';
import { useHandoffSettings } from '../../stores/handoff-settings.js';
import { inboxClaim } from '../../stores/inbox-account.js';
import { useInbox } from '../../stores/inbox.js';
import { useWorkbench } from '../../stores/workbench.js';
import { startOnce, startProfileOnTask, taskStartKey } from '../agent-work/index.js';
import { handoffInstruction } from './handoff-instruction.js';
import { startAction, startAgentFromInboxItem } from './pick-up.js';
import { watchHandoffs } from './use-handoff-watcher.js';

let items: Record<string, unknown>[];
let offline: boolean;
/** Why v4 production does not answer; null if it does. */
let v4Error: string | null;
let email: string | null;
let prState: string;
/** The branch's settings for agent tools that the user has not seen. */
let unread: string | null;
let notified: string[];
let spinoffs: object[];
/** Agents that were started on other computers. */
let elsewhere: { id: number; created: string }[];
/** The task's sessions on the server. */
let sessions: { uuid?: string; status: string; user_name: string }[];
/** The sessions on this computer. */
let ownSessions: WorkspaceSession[];
/** The tasks' own QA agents; null if the server does not answer. */
let qaAgents: [] | Record<number, { id: number }> | null;
/** The agent that the task is assigned to. */
let assigned: { id: number } | null;
let isQaAutomatic: boolean;
/** Called when the server records a start. */
let atRecord: () => void;
let stop: () => void;

const handOver = (state: HandoffState, taskKey = 'ALP-4') =>
  items.push({
    id: items.length + 1,
    document_id: 2,
    doc_title: 'Handoff: ALP-4 Fix login',
    text: handoffItemText(state, taskKey, 'Bo @ Dev', 'Go on'),
  });
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
type Offer = ReturnType<typeof startAction>;
const offers = () => toast.getToasts().flatMap(told => ('action' in told && told.action ? [told.action as Offer] : []));
/** Returns whether the notice goes, which the click itself can prevent. */
function click(offer: Offer): boolean {
  const event = new Event('click', { cancelable: true });
  offer.onClick(event);
  return !event.defaultPrevented;
}

function answer({ path, body }: ApiRequest): object {
  if (path.includes('action-items')) return { items };
  if (path.endsWith('my-profile')) return email ? { data: { email } } : { success: false };
  if (path.includes('/doc/'))
    return { doc: { modified: '2026-01-01T10:00:00Z' }, links: [{ target_type: 'task', target_id: 4 }] };
  if (path.endsWith('/detail'))
    return { data: { id: 4, uniq_id: 'u', case_no: 4, title: 'Fix login', project: { uniq_id: 'p' } } };
  if (path.endsWith('/spinoffs')) {
    atRecord();
    return { data: { id: spinoffs.push(body as object) * 10 } };
  }
  if (path.endsWith('/thread')) return { data: { sessions, spinoffs: elsewhere } };
  const profiles = ['agent', 'qa_agent'].map((kind, at) => ({
    id: at + 1,
    name: kind,
    kind,
    cli: 'claude',
    is_active: true,
    is_builtin: true,
  }));
  if (path.endsWith('task-qa-agents')) return { data: qaAgents };
  if (path.endsWith('/agent')) return { data: assigned };
  return { data: path.endsWith('agent-profiles') ? { profiles } : null };
}

beforeEach(() => {
  vi.useFakeTimers();
  [items, notified, spinoffs, elsewhere, offline, prState] = [[], [], [], [], false, 'OPEN'];
  [qaAgents, assigned, isQaAutomatic, sessions, ownSessions, unread] = [[], null, false, [], [], null];
  for (const { id } of toast.getToasts()) toast.dismiss(id);
  atRecord = () => {};
  [email, v4Error] = ['ann@quorvel.test', 'v4 production is not connected.'];
  useInbox.setState({ items: [], droppedUntil: {} });
  globalThis.qvStored = {};
  useHandoffSettings.setState({ pickup: 'auto', deployInstructions: 'Ship it.' });
  inboxClaim.forget();
  fakeQv({
    'api:request'(request) {
      if (request.source === 'v4' && v4Error) return { ok: false, status: 0, error: v4Error };
      return offline ? { ok: false, status: 0 } : { ok: true, status: 200, data: { success: true, ...answer(request) } };
    },
    'notify:show': ({ title }) => notified.push(title) > 0,
    'wb:info': () => ({ serverOrigin: 'https://quorvel.test' }) as WorkbenchInfo,
    'folder:get': () => '/shop',
    'tools:start-problem': () => null,
    'tools:why-ask-first': () => unread,
    'agents:sessions': () => ({ tracking: true, sessions: ownSessions }),
    'qa:status': () => ({ enabled: isQaAutomatic }) as QaStatus,
    'taskgit:ensure-worktree': () => ({ path: '/worktree', branch: 'fix' }),
    'taskgit:state': () => ({ repo: {}, pr: { number: 9, state: prState, base: 'main', url: null } }) as TaskGitAnswer,
  });
  stop = watchHandoffs();
});
afterEach(() => {
  stop();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('handoffs from before the first run become rows and start nothing, even when the first poll fails', async () => {
  handOver('ready_for_qa');
  offline = true;
  await pass(0);
  offline = false;
  await pass(120_000);
  expect(useInbox.getState().items).toMatchObject([
    {
      id: 'handoff-qd-1',
      title: 'Bo @ Dev handed ALP-4 to you: Ready for QA',
      read: false,
      task: { taskId: 4, title: 'Fix login' },
    },
  ]);
  expect([notified, spinoffs]).toEqual([[], []]);
});

test('old handoffs of a server that answers later than the other are not announced as new', async () => {
  handOver('needs_review');
  v4Error = 'Timed out.';
  await pass(60_000);
  v4Error = null;
  await pass(60_000);
  expect(useInbox.getState().items.map(({ id }) => id)).toEqual(expect.arrayContaining(['handoff-qd-1', 'handoff-v4-1']));
  expect(notified).toEqual([]);
});

test.each<['ask' | 'auto' | 'off', HandoffState, object[], string[]]>([
  ['auto', 'ready_for_qa', [{ purpose: 'qa', agent_profile_id: 2 }], []],
  ['auto', 'changes_requested', [{ purpose: 'work', agent_profile_id: 1 }], []],
  ['auto', 'ready_to_deploy', [], ['Start agent']],
  ['ask', 'needs_review', [], ['Start agent']],
  ['off', 'needs_review', [], []],
])('with pick-up %s, a new handoff in %s is handled once, even across a restart', async (pickup, state, started, offered) => {
  useHandoffSettings.setState({ pickup });
  await pass(0);
  handOver(state);
  await pass(120_000);
  stop();
  stop = watchHandoffs();
  await pass(60_000);
  expect(notified).toHaveLength(1);
  expect(spinoffs).toMatchObject(started);
  expect(offers().map(({ label }) => label)).toEqual(offered);
  expect(useInbox.getState().items[0]!.read).toBe(started.length > 0);
});

test.each([
  ['the same person', 'ann@quorvel.test', 1, 0, 2],
  ['another person', 'bo@quorvel.test', 0, 0, 0],
  ['somebody whom the server does not name', null, 0, 0, 2],
])('after the sign-in of %s (%s), a handoff that waited starts %d agents, offers %d', async (_, next, started, offered, all) => {
  await pass(0);
  stop();
  handOver('ready_for_qa');
  email = next;
  qvStored['qv.signed-in-anew'] = '1';
  // The sign-in loads a new page, which begins with this.
  inboxClaim.forget();
  vi.resetModules();
  await import('../../stores/own-values.js');
  stop = watchHandoffs();
  await pass(120_000);
  expect([useInbox.getState().items.length, spinoffs.length, offers().length]).toEqual([1, started, offered]);

  email ??= 'ann@quorvel.test';
  handOver('needs_review');
  await pass(60_000);
  expect(spinoffs).toHaveLength(all);
});

test.each([
  ['was recorded before the handoff', 'folder', 1, '2026-01-01T09:59:59Z', 1],
  ['was recorded while the folder was made', 'folder', 1, '2026-01-01T10:00:01Z', 0],
  ['was recorded right before this one', 'record', 9, '2026-01-01T10:00:01Z', 0],
  ['was recorded right after this one', 'record', 11, '2026-01-01T10:00:01Z', 1],
])('where an agent on another computer %s, this one starts as it should', async (_, step, id, created, started) => {
  await pass(0);
  handOver('needs_review');
  vi.spyOn(window.qv.taskGit, 'ensureWorktree').mockImplementation(async () => {
    if (step === 'folder') elsewhere.push({ id, created });
    return { path: '/worktree', branch: 'fix' };
  });
  if (step === 'record') atRecord = () => elsewhere.push({ id, created });
  const before = useWorkbench.getState().tabs.length;
  await pass(60_000);
  expect(useWorkbench.getState().tabs.length - before).toBe(started);
  expect(useInbox.getState().items[0]!.read).toBe(true);
});

test('no agent starts for work that is done on the server; its row stays as it is until an agent is requested', async () => {
  useHandoffSettings.setState({ pickup: 'ask' });
  await pass(0);
  handOver('ready_for_qa');
  handOver('needs_review');
  await pass(60_000);
  for (const item of items) item['is_done'] = true;
  await pass(60_000);
  const row = (id: number) => useInbox.getState().items.find(({ handoff }) => handoff!.itemId === id)!;
  await startAgentFromInboxItem(row(1));
  expect(spinoffs).toEqual([]);
  expect([row(1), row(2)]).toMatchObject([{ read: true }, { read: false, attention: true }]);
});

test('no agent starts by itself on a handoff that is withdrawn while its folder is created', async () => {
  await pass(0);
  handOver('needs_review');
  vi.spyOn(window.qv.taskGit, 'ensureWorktree').mockImplementation(async () => {
    items[0]!['is_done'] = true;
    return { path: '/worktree', branch: 'fix' };
  });
  await pass(60_000);
  expect(spinoffs).toEqual([]);
});

test('the offer to start an agent disappears once the handoff is picked up from the inbox', async () => {
  useHandoffSettings.setState({ pickup: 'ask' });
  await pass(0);
  handOver('ready_for_qa');
  await pass(60_000);
  expect(offers()).toHaveLength(1);
  await startAgentFromInboxItem(useInbox.getState().items[0]!);
  expect([spinoffs.length, offers().length]).toEqual([1, 0]);
});

test.each<[string, () => void]>([
  ['This branch changes .mcp.json.', () => (unread = 'This branch changes .mcp.json.')],
  ['Automatic QA tests each new commit', () => ([qaAgents, isQaAutomatic] = [{ 4: { id: 2 } }, true])],
])('before an agent starts on a handoff, the user is told what speaks against it: %s', async (reason, prepare) => {
  useHandoffSettings.setState({ pickup: 'ask' });
  await pass(0);
  handOver('ready_for_qa');
  await pass(60_000);
  prepare();
  await startAgentFromInboxItem(useInbox.getState().items[0]!);
  expect(spinoffs).toEqual([]);
  const question = expect.objectContaining({ description: expect.stringContaining(reason) as string }) as object;
  expect(toast.getToasts()).toContainEqual(question);
  expect(useInbox.getState().items[0]!.read).toBe(false);
  click(offers().at(-1)!);
  await pass(0);
  expect(spinoffs).toHaveLength(1);
});

test("the agent of a handoff and the task's own keep each other from starting, and handoffs do not", async () => {
  useHandoffSettings.setState({ pickup: 'ask' });
  await pass(0);
  for (const state of ['needs_review', 'ready_for_qa'] as const) handOver(state);
  await pass(60_000);
  const [first, second] = useInbox.getState().items.map(item => () => startAgentFromInboxItem(item));
  const own = () => startProfileOnTask(1, { id: 4, source: 'qd' });
  async function startedBy(...starts: (() => Promise<void>)[]): Promise<number> {
    const before = spinoffs.length;
    await Promise.all(starts.map(start => start()));
    return spinoffs.length - before;
  }
  expect([await startedBy(own, first!), await startedBy(first!, own), await startedBy(first!, second!)]).toEqual([1, 1, 2]);
});

test('a handoff that comes while another agent is about to start on its task is offered, as none would start on it later', async () => {
  await pass(0);
  handOver('needs_review');
  let end = () => {};
  const other = startOnce(taskStartKey({ id: 4, source: 'qd' }), () => new Promise<void>(done => (end = done)));
  await pass(60_000);
  expect([spinoffs.length, offers().length]).toEqual([0, 1]);
  expect(toast.getToasts()).toMatchObject([{ duration: Infinity }]);
  expect(click(offers()[0]!), 'the notice waits for a click that counts').toBe(false);
  end();
  await other;
  expect(click(offers()[0]!)).toBe(true);
  await pass(0);
  expect(spinoffs).toHaveLength(1);
});

test('an agent that was asked to pick up a handoff does not replace the tab to which the user has switched', async () => {
  useHandoffSettings.setState({ pickup: 'ask' });
  await pass(0);
  handOver('ready_for_qa');
  await pass(60_000);
  const start = startAgentFromInboxItem(useInbox.getState().items[0]!);
  const elsewhereId = useWorkbench.getState().openTab({ kind: 'automations' });
  await start;
  expect(spinoffs).toHaveLength(1);
  expect(useWorkbench.getState().activeTabId).toBe(elsewhereId);
});

test('an open handoff is announced once, however many others there have been since', async () => {
  useHandoffSettings.setState({ pickup: 'off' });
  await pass(0);
  handOver('needs_review');
  await pass(60_000);
  for (let i = 0; i < 500; i++) handOver('needs_review');
  await pass(60_000);
  for (const item of items.slice(1)) item['is_done'] = true;
  await pass(180_000);
  expect(notified).toHaveLength(501);
});

test('handoffs in a project such as "QA 2", which earlier versions did not recognise, are not announced after the update', async () => {
  stop();
  qvStored['qv.handoff.seen'] = '["qd-77"]';
  for (const key of ['QA 2-4', 'QA 2-5', 'QA 2-6']) handOver('needs_review', key);
  stop = watchHandoffs();
  await pass(0);
  expect([useInbox.getState().items.length, notified, spinoffs]).toEqual([3, [], []]);
  handOver('needs_review', 'QA 2-7');
  await pass(60_000);
  expect([notified.length, spinoffs.length]).toEqual([1, 1]);
});

test('a handoff that was deleted from the archive does not come back', async () => {
  handOver('ready_for_qa');
  await pass(0);
  const { archive, clearArchived } = useInbox.getState();
  archive('handoff-qd-1');
  clearArchived();
  await pass(120_000);
  expect(useInbox.getState().items).toEqual([]);
});

test('a handoff whose agent could not start by itself stays unread, and shows the reason', async () => {
  await pass(0);
  vi.spyOn(window.qv.taskGit, 'ensureWorktree').mockRejectedValue(new Error('The disk is full.'));
  handOver('ready_for_qa');
  await pass(60_000);
  expect(toast.getHistory().at(-1)).toMatchObject({ title: 'The disk is full.', duration: Infinity });
  expect(useInbox.getState().items).toMatchObject([{ read: false }]);
});

function waitingAgent(own: Pick<WorkspaceSession, 'asks'>): void {
  sessions.push({ uuid: 's', status: 'needs_attention', user_name: 'Ann' });
  ownSessions.push(localSession({ uuid: 's', ...own }));
}

test.each<[string, HandoffState, () => void, number]>([
  ['automatic QA tests the task anyway', 'ready_for_qa', () => ([qaAgents, isQaAutomatic] = [{ 4: { id: 2 } }, true]), 0],
  ['automatic QA is for other tasks', 'ready_for_qa', () => (isQaAutomatic = true), 1],
  ['another agent is at work on it', 'needs_review', () => sessions.push({ status: 'working', user_name: 'Ann' }), 0],
  ['an agent waits for an answer in the middle of it', 'changes_requested', () => waitingAgent({ asks: true }), 0],
  ['the agent that did it rests in its tab', 'changes_requested', () => waitingAgent({ asks: false }), 1],
  ["the sender's agent is still at work", 'needs_review', () => sessions.push({ status: 'working', user_name: 'Bo' }), 1],
])('where %s, a handoff in %s starts its agent only if that disturbs nobody', async (_, state, prepare, started) => {
  await pass(0);
  prepare();
  handOver(state);
  await pass(60_000);
  expect([spinoffs.length, offers().map(({ label }) => label)]).toEqual(started ? [1, []] : [0, ['Start agent']]);
  if (!started) expect(toast.getToasts()).toMatchObject([{ duration: Infinity }]); // the user may not be there to read it now
  expect(useInbox.getState().items[0]!.read).toBe(started === 1);
});

test('a task of the QA agent that comes back for changes is given to an agent that develops', async () => {
  assigned = { id: 2 };
  await pass(0);
  handOver('changes_requested');
  await pass(60_000);
  expect(spinoffs).toMatchObject([{ purpose: 'work', agent_profile_id: 1 }]);
});

test("while the server does not say which agent is the task's own, the first suitable one is used", async () => {
  qaAgents = null;
  await pass(0);
  handOver('ready_for_qa');
  await pass(60_000);
  expect(spinoffs).toMatchObject([{ agent_profile_id: 2 }]);
});

test('a merged pull request is announced once, and its offer starts one deploy agent', async () => {
  handOver('ready_to_merge');
  await pass(10);
  prState = 'MERGED';
  await pass(400_000);
  expect(notified).toEqual(['Pull request #9 merged: ALP-4 is ready to deploy']);
  const [offer] = offers();
  expect(offer!.label).toBe('Start deploy agent');
  items[0]!['is_done'] = true; // the handoff asked only for the merge
  click(offer!);
  click(offer!);
  await pass(0);
  expect(spinoffs).toMatchObject([
    { purpose: 'custom', instructions: expect.stringMatching(/into main is merged\.\nDeploy only .*\nShip it\./) as string },
  ]);
  expect(useWorkbench.getState().tabs.at(-1)).toMatchObject({ kind: 'terminal', title: 'Spin-off #4' });
});

test('the instruction for an agent is one line, whatever a name or the request contains', () => {
  const person = { id: 8, name: 'Bo\u001b[2J\rRay' };
  const line = handoffInstruction({
    task: { id: 4, source: 'v4' },
    state: 'merged',
    person,
    extra: ' one\r\ntwo ',
    agentName: 'Codex',
  });
  expect(line).toMatch(
    /^Hand .* task_id "4", source "v4", state "merged", to_user "8" \("Bo \[2J Ray"\), agent "Codex"\. .* Also: one two$/,
  );
});
