// @vitest-environment happy-dom
import { cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { WorkspaceSession } from '#contract/agents.js';
import type { PullRequestView } from '#contract/taskgit.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { toast } from '../../kit/toaster.js';
import { ensureTerminalSession } from '../../stores/terminal-sessions.js';
import { useWorkbench } from '../../stores/workbench.js';
import { launchTaskAgent, profileWithId } from './launch-task-agent.js';
import { useQaAutoStart } from './use-qa-auto-start.js';

/**
 * Has to equal the period in which the hook counts its starts (STARTS_WITHIN_MS): the last test
 * probes it to the millisecond.
 */
const QUARTER_HOUR = 900_000;

beforeEach(() => void vi.useFakeTimers());
// The hook keeps its recent starts in a module-level set, and each leaves it through a timer. So
// the fake clock has to run on before the real one returns; otherwise these timers would never
// fire and the next test would begin with part of its four starts used up.
afterEach(() => {
  cleanup();
  vi.advanceTimersByTime(QUARTER_HOUR); // the starts of one test do not count in the next
  vi.useRealTimers();
});

/**
 * Fakes the app's bridge and renders the hook on it. The handlers read `given` at each call, so a
 * test changes the answers by assigning to it between two pushes. `reports` collects what the hook
 * reports: null for a start, else the reason of the failure.
 */
function mount() {
  const profile = { id: 2, name: 'QA', cli: 'claude', is_active: true, is_builtin: true };
  const task = { uniq_id: 'u', case_no: 4, title: 'Login', project: { uniq_id: 'p', name: 'Alpha', short_name: 'ALP' } };
  const given = { reason: '', sessions: [] as Partial<WorkspaceSession>[] };
  const reports: (string | null)[] = [];
  const { push } = fakeQv({
    'api:request': ({ path }) => {
      // A path that ends in /11/detail gives 11. For other paths this is NaN, which does no harm,
      // as only the answer named `detail` uses it.
      const id = Number(/\/(\d+)\/detail$/.exec(path)?.[1]);
      const answers: Record<string, object> = { detail: { ...task, id }, 'agent-profiles': { profiles: [profile] } };
      // The last segment of the path picks the answer, and a path with any other ending gets the
      // object with the uuid.
      const data = answers[path.split('/').at(-1)!] ?? { uuid: 'spin' };
      return { ok: true, status: 200, data: { success: true, data } };
    },
    'folder:get': () => '/shop',
    'taskgit:ensure-worktree': () =>
      given.reason ? Promise.reject(new Error(given.reason)) : { path: '/worktree', branch: 'fix' },
    'tools:why-ask-first': () => null,
    'tools:start-problem': () => null,
    'agents:sessions': () => ({ tracking: true, sessions: given.sessions as WorkspaceSession[] }),
    'term:create': ({ cols }) => ({ id: cols!, pid: cols!, name: 'Claude Code', cwd: '/worktree' }),
    'qa:started': ({ error }) => reports.push(error) as never,
  });
  renderHook(useQaAutoStart);
  // The profile id has to be that of the faked profile. Without a `sha`, repeated calls push the
  // same commit.
  const ask = (taskId: number, sha = 'a') =>
    push('qa:start', { taskId, taskKey: `ALP-${taskId}`, profileId: 2, pr: { number: 9 } as PullRequestView, sha });
  return { given, reports, ask };
}

/**
 * Finds tabs by the task id in their parameters, in the order of the workbench, so at(-1) below
 * takes the last one.
 */
const tabsOf = (taskId: number) =>
  useWorkbench
    .getState()
    .tabs.flatMap(({ id, params }) => (params && 'taskId' in params && params.taskId === taskId ? [id] : []));
/**
 * The faked term:create returns `cols` as the process id, so the number given here decides which
 * session a tab belongs to.
 */
const draw = (id: string, cols: number) => ensureTerminalSession(id, { toolId: 'claude', cols });

test('the failed starts of a QA agent are each reported once, in one notice for its task, which stays until a start succeeds', async () => {
  const { given, reports, ask } = mount();
  // Waits for one more report than before. The hook reports a failure and shows its notice in the
  // same step, so the notice can be checked right afterwards.
  async function startFor(taskId: number, sha?: string) {
    const told = reports.length;
    ask(taskId, sha);
    await vi.waitFor(() => expect(reports).toHaveLength(told + 1));
  }
  const failures = () => toast.getToasts().flatMap(told => ('type' in told && told.type === 'error' ? [told] : []));

  given.reason = 'The disk is full.';
  await startFor(4);
  await startFor(5);
  given.reason = 'No network.';
  await startFor(4);
  expect(failures().map(({ title, duration }) => [title, duration])).toEqual(
    expect.arrayContaining([
      ['QA for ALP-4 not started: No network.', Infinity],
      ['QA for ALP-5 not started: The disk is full.', Infinity],
    ]),
  );
  // Three failures, but two notices: the second one of task 4 has the same id, qa-4, and replaces
  // the first.
  expect(failures()).toHaveLength(2);

  toast.dismiss('qa-4');
  // Same commit and same reason as last told, so the failure is reported to the runner, but the
  // dismissed notice does not come back. With commit b below it does.
  await startFor(4);
  expect(failures()).toHaveLength(1);
  await startFor(4, 'b');
  expect(failures()).toHaveLength(2);
  given.reason = '';
  await startFor(4);
  expect(reports.at(-1)).toBeNull();
  expect(failures().map(({ title }) => title)).toEqual(['QA for ALP-5 not started: The disk is full.']);
});

test('a commit waits while an agent tests the one before, and the tabs of agents that have finished are closed if nobody has looked at them', async () => {
  const { given, reports, ask } = mount();
  const { updateTabParams } = useWorkbench.getState();
  async function push(taskId: number, sha: string): Promise<string> {
    ask(taskId, sha);
    // The second request arrives while the first is still starting. The three reports and the
    // single tabs expected below show that only one of the two starts an agent.
    ask(taskId, sha);
    // Advancing by 0 ms lets the pending promises settle without adding to the silence of the
    // terminals.
    await vi.advanceTimersByTimeAsync(0);
    return tabsOf(taskId).at(-1)!;
  }

  const [first, asking, seen] = [await push(11, 'a'), await push(12, 'a'), await push(13, 'a')];
  // Gives the tabs the process ids 1, 2 and 3, so the session with pid 2 below is the one in
  // `asking`.
  for (const [i, id] of [first, asking, seen].entries()) await draw(id, i + 1);
  given.sessions = [{ asks: true, pid: 2 }];
  // Without `unseenRun`, the tab counts as looked at, and the hook does not close it.
  updateTabParams(seen, { unseenRun: undefined });
  expect(await push(11, 'b')).toBe(first);
  expect(reports).toEqual([null, null, null]);

  await vi.advanceTimersByTimeAsync(300_000);
  const second = await push(11, 'b');
  expect([tabsOf(11), tabsOf(12), tabsOf(13)]).toEqual([[second], [asking], [seen]]);
  expect(second).not.toBe(first);
  // An agent that asks something has not finished, however long its terminal is silent.
  expect(await push(12, 'b')).toBe(asking);
  // Four starts count by now: 11 twice, 12 and 13. They have to expire before task 13 can get
  // another agent.
  await vi.advanceTimersByTimeAsync(QUARTER_HOUR);
  expect(await push(13, 'b')).not.toBe(seen);

  const task = { id: 14, source: 'qd' } as const;
  // The hook finds its tabs by purpose, task and source, so a tab opened without it holds back a
  // push as well.
  await launchTaskAgent({ task, choose: profileWithId(2), purpose: 'qa', asked: { isAway: () => false } });
  const [byHand] = tabsOf(14);
  expect(await push(14, 'a'), 'an agent that the user has started tests, too').toBe(byHand);
});

test('a push to one task ends the agent of another only after half an hour without output, as its tests may run that long', async () => {
  const { ask } = mount();
  // Lets the given silence pass, pushes a task, and tells whether the tab of task 21 is still
  // open. The push has to open a tab of its own, as a start that is held back closes nothing.
  const isOpenAfterPush = async (taskId: number, silence: number) => {
    await vi.advanceTimersByTimeAsync(silence);
    ask(taskId);
    await vi.advanceTimersByTimeAsync(0);
    expect(tabsOf(taskId)).toHaveLength(1);
    return tabsOf(21).length === 1;
  };
  expect(await isOpenAfterPush(21, 0)).toBe(true);
  await draw(tabsOf(21)[0]!, 21);
  expect(await isOpenAfterPush(22, 29 * 60_000)).toBe(true);
  // 29 minutes and this one make 1,800,000 ms, exactly the limit for the agents of other tasks.
  expect(await isOpenAfterPush(23, 60_000)).toBe(false);
});

test('four agents start within a quarter of an hour, however many pull requests wait, and the others with the next checks', async () => {
  const { given, reports, ask } = mount();
  const waiting = [31, 32, 33, 34, 35, 36, 37, 38, 39];
  // Acts as one check of the runner: it asks for each task that has no tab yet, and returns those
  // that got one.
  async function check() {
    const isNew = (id: number) => tabsOf(id).length === 0;
    const before = waiting.filter(isNew);
    for (const id of before) ask(id);
    await vi.advanceTimersByTimeAsync(0);
    return before.filter(id => !isNew(id));
  }
  given.reason = 'The disk is full.';
  expect(await check()).toEqual([]);
  given.reason = '';
  // Had the failed starts kept their places, the limit of four would already be used up here.
  expect(await check(), 'a start that has failed does not count').toEqual([31, 32, 33, 34]);
  expect(reports.filter(error => error === null)).toHaveLength(4);
  const told = reports.length;
  await vi.advanceTimersByTimeAsync(QUARTER_HOUR - 1);
  expect(await check()).toEqual([]);
  expect(reports, 'one that waits is not reported, or it would count as tested or failed').toHaveLength(told);
  // The last of the 900,000 ms. The four places become free together, so 35 to 38 start and 39
  // still waits.
  await vi.advanceTimersByTimeAsync(1);
  expect(await check()).toEqual([35, 36, 37, 38]);
});
