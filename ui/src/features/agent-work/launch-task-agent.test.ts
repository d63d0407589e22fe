// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from 'vitest';
import type { AllHandlers } from '#contract/channels.js';
import type { ApiRequest } from '#contract/data.js';
import { NOT_A_REPOSITORY } from '#contract/taskgit.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import type { Spinoff, ThreadSession } from '../../api/agent-board-records.js';
import type { Source } from '../../api/source.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { toast } from '../../kit/toaster.js';
import { userAsks } from '../../shared/tabs/user-asks.js';
import type { Tab } from '../../stores/tabs.js';
import { useHandoffSettings } from '../../stores/handoff-settings.js';
import { useWorkbench } from '../../stores/workbench.js';
import { AGENT_UNAVAILABLE, launchTaskAgent, profileWithId, type AgentLaunchOptions } from './launch-task-agent.js';
import { startAgentOnTask, startAgentWithRequest, startProfileOnTask, startToolOnTask } from './start-on-task.js';
import { cancelStart, isStarting, startUnlessCancelled } from './start-once.js';
import { dayLabel, threadDays } from './thread-days.js';

/**
 * What the server returns as the task's detail. The launches pass little more than its id and
 * source, so finding "As it is now" in a prompt proves that the task was read at the start.
 */
const task = {
  id: 40,
  uniq_id: 'u',
  case_no: 4,
  title: 'Fix login',
  message: 'As it is now',
  project: { uniq_id: 'p', name: 'Alpha', short_name: 'ALP' },
};
const profile = { id: 1, name: 'Dev', cli: 'claude', model: 'opus', is_active: true, instructions: 'NEVER push to main.' };
/**
 * Returns a handler and not a promise, so the rejection arises only when the channel is called.
 */
const failing = (sentence: string) => () => Promise.reject(new Error(sentence));

/**
 * Marks a request that has to fail, and is also the error text that the tests expect to see in the
 * end.
 */
const NO_ANSWER = 'Timed out.';

interface World {
  /**
   * Null makes the loading of the profiles fail, while an empty list is a proper answer that there
   * are none. Left out, the server has the one profile above.
   */
  profiles?: object[] | null;
  /** The agent to which the task is assigned. */
  assigned?: object | null;
  /**
   * Replaces the default handlers channel by channel; the others stay as `after` sets them.
   */
  handlers?: Partial<AllHandlers>;
}

/** Returns the records on the server, the terminal that was opened, and the error or the last message. */
async function after(start: () => Promise<unknown>, { profiles = [profile], assigned = null, handlers = {} }: World) {
  const recorded: unknown[] = [];
  // Goes by the end of the path. Whatever is not listed gets a uuid for a POST and an empty list
  // otherwise, so a recorded spin-off is known as 'spin'.
  function answer({ path, body, method = 'GET' }: ApiRequest) {
    if (path.endsWith('/detail')) return task;
    if (path.endsWith('/agent')) return assigned;
    if (path.endsWith('/agent-profiles')) return profiles ? { profiles } : NO_ANSWER;
    if (path.endsWith('/spinoffs')) recorded.push(body);
    return method === 'POST' ? { uuid: 'spin' } : [];
  }
  // By default the project has a linked folder, a worktree can be made, and no start is refused
  // except in '/gone'.
  fakeQv({
    'folder:get': () => '/shop',
    'taskgit:ensure-worktree': () => ({ path: '/worktrees/ALP-4', branch: 'fix' }),
    'agents:task-folder': key => `/own/${key}`,
    'tools:why-ask-first': () => null,
    'tools:start-problem': folder => (folder === '/gone' ? 'It is gone.' : null),
    'api:request'(request) {
      const data = answer(request);
      return data === NO_ANSWER
        ? { ok: false, status: 0, error: data }
        : { ok: true, status: 200, data: { success: true, data } };
    },
    ...handlers,
  });
  // The store outlives a test, so it is emptied first; the first tab afterwards is the one that
  // this start has opened.
  useWorkbench.setState({ tabs: [] });
  // Turns a rejection into its message, so a test can compare the error together with what was
  // recorded and opened.
  const error = await start().then(
    () => undefined,
    (e: Error) => e.message,
  );
  const [tab] = useWorkbench.getState().tabs as Tab<'terminal'>[];
  return { recorded, params: tab?.params, error };
}

/**
 * Unless a test says otherwise, this is a start that the user asked for, with profile 1 and the
 * purpose 'work'.
 */
const launch = (options: Partial<AgentLaunchOptions>, world: World = {}) =>
  after(
    () =>
      launchTaskAgent({
        task: { id: 40, source: 'qd' },
        purpose: 'work',
        choose: profileWithId(1),
        asked: userAsks(),
        ...options,
      }),
    world,
  );

// The rows show the order of preference: the folder of the earlier session if it can still be
// used, the task's worktree, the linked folder itself, and a folder of its own when nothing is
// linked.
test.each<[string, Partial<AgentLaunchOptions>, Partial<AllHandlers>, string]>([
  ['the worktree', {}, {}, '/worktrees/ALP-4'],
  ['the folder of the session before', { localFrom: { cwd: '/before' } }, {}, '/before'],
  ['the worktree when that folder is gone', { localFrom: { cwd: '/gone' } }, {}, '/worktrees/ALP-4'],
  ['a linked folder that is no repository', {}, { 'taskgit:ensure-worktree': failing(NOT_A_REPOSITORY) }, '/shop'],
  ['a folder of its own without a linked one', {}, { 'folder:get': () => null }, '/own/ALP-4'],
])('an agent works in %s', async (_, options, handlers, cwd) => {
  expect((await launch(options, { handlers })).params).toMatchObject({ cwd, spinoffRef: 'spin', model: 'opus' });
});

test('an agent that starts without the code says so, and where to link it', async () => {
  const handlers = { 'folder:get': () => null };
  await launch({ localFrom: { cwd: '/before' } }, { handlers });
  // Set up after the first launch, which continues in an existing folder, so only the messages of
  // the second one are counted.
  const infoToast = vi.spyOn(toast, 'info');
  await launch({}, { handlers });
  expect(infoToast.mock.calls.map(String)).toEqual([expect.stringMatching(/^Alpha has no code folder.* Git section/)]);
});

test.each<[string, World, Partial<AgentLaunchOptions>]>([
  [
    "Link a code folder to Alpha first (task Git panel), so the agent works on the task's code.",
    { handlers: { 'folder:get': () => null } },
    { purpose: 'review' },
  ],
  [
    'The disk is not there.',
    { handlers: { 'folder:get': failing('The disk is not there.') } },
    { localFrom: { cwd: '/before' } },
  ],
  ['The disk is full.', { handlers: { 'taskgit:ensure-worktree': failing('The disk is full.') } }, {}],
  ['It is gone.', { handlers: { 'taskgit:ensure-worktree': () => ({ path: '/gone', branch: 'fix' }) } }, {}],
  ["Could not load the agents' instructions: Timed out.", { profiles: null }, {}],
  [AGENT_UNAVAILABLE, { profiles: [{ ...profile, is_active: false }] }, {}],
])('nothing is recorded and no tab opens: %s', async (error, world, options) => {
  // The name of each case is also the expected error. Comparing the whole result makes sure that a
  // failure leaves neither a record nor a tab behind.
  expect(await launch(options, world)).toEqual({ recorded: [], params: undefined, error });
});

test('Cancel ends the wait for a start at once, and takes it back until the server records it', async () => {
  const infoToast = vi.spyOn(toast, 'info').mockClear();
  const key = 'task-qd-40';
  // Runs one start that is cancelled at the given place, or not at all without an argument.
  function start(cancelledAt?: 'folder' | 'record') {
    const options = {
      task: { id: 40, source: 'qd' as const },
      purpose: 'qa' as const,
      choose: profileWithId(1),
      asked: userAsks(),
    };
    // Does nothing at first, so that a run without a cancellation can call it too. `reach`
    // replaces it with the function that lets the blocked launch continue.
    let goOn = () => {};
    // Cancels at the chosen place and then blocks there. The launch is still pending at that
    // moment, which shows that the caller's wait ends without it.
    async function reach(place: typeof cancelledAt) {
      if (place !== cancelledAt) return;
      cancelStart(key);
      await new Promise<void>(resolve => (goOn = resolve));
    }
    async function makeWorktree() {
      await reach('folder');
      return { path: '/worktrees/ALP-4', branch: 'fix' };
    }
    // Only a call with a second argument counts as the place 'record'. Cancelling there no longer
    // prevents the record, as the expectation for it below shows.
    const check = async (_: unknown, own?: object) => (own ? reach('record') : undefined);
    async function startAndWait() {
      const end = vi.fn();
      void startUnlessCancelled(key, makeFinal => launchTaskAgent({ ...options, check, makeFinal })).then(end);
      await vi.waitFor(() => expect(end).toHaveBeenCalledOnce());
      // After a cancellation the key stays taken until the blocked launch has really ended, which
      // happens only after goOn.
      expect(isStarting(key), 'another agent would get the same folder').toBe(cancelledAt !== undefined);
      goOn();
      await vi.waitFor(() => expect(isStarting(key)).toBe(false));
    }
    return after(startAndWait, { handlers: { 'taskgit:ensure-worktree': makeWorktree } });
  }
  // Cancelling is not a failure: the wait ends without an error.
  expect(await start('folder')).toEqual({ recorded: [], params: undefined, error: undefined });
  expect((await start('record')).recorded).toHaveLength(1);
  expect((await start()).recorded).toHaveLength(1);
  // Nothing is running any more, so this call must stay silent. The one message expected below
  // comes from the start that was cancelled at 'folder'.
  cancelStart(key);
  expect(infoToast.mock.calls).toEqual([['Cancelled before the agent has started.']]);
});

test('an agent that may not start by itself leaves no record and no tab', async () => {
  const handlers: Partial<AllHandlers> = {
    'tools:why-ask-first': (_, unaskedTool) => (unaskedTool === 'claude' ? 'Its rules cannot be read.' : null),
  };
  // Has to be built in: unasked, a colleague's profile would already be refused with
  // AGENT_UNAVAILABLE, and the rule under test would not show.
  const builtIn = { ...profile, is_builtin: true };
  expect(await launch({ asked: false }, { handlers, profiles: [builtIn] })).toEqual({
    recorded: [],
    params: undefined,
    error: 'Its rules cannot be read.',
  });
  // The same handler lets a start pass that the user asked for, because the tool is then not given
  // as the unasked one.
  expect((await launch({}, { handlers })).error).toBeUndefined();
});

test("by itself, a colleague's profile starts only where the user has chosen it", async () => {
  expect(await launch({ asked: false })).toMatchObject({ recorded: [], error: AGENT_UNAVAILABLE });
  useHandoffSettings.setState({ profileId: profile.id });
  expect((await launch({ asked: false })).params).toMatchObject({ unasked: 1 });
  // The settings are shared by all tests in this file, so the choice is taken back.
  useHandoffSettings.setState({ profileId: null });
});

/**
 * Puts an element with this role on the page and gives it the focus, for which a div needs the
 * tabindex. It is removed when the test ends.
 */
function open(role: 'menu' | 'listbox'): void {
  document.body.innerHTML = `<div role="${role}" tabindex="-1"></div>`;
  document.querySelector<HTMLElement>(`[role=${role}]`)!.focus();
  onTestFinished(() => document.body.replaceChildren());
}
const pressKey = (key: string) => void window.dispatchEvent(new KeyboardEvent('keydown', { key }));

// The last value says whether the new tab becomes the active one. Alt alone does not count as
// typing, while 'Process' does: browsers report it for keys that an input method handles.
test.each([
  ['has waited for it', () => pressKey('Alt'), true],
  ['has typed meanwhile', () => pressKey('r'), false],
  ['has typed with an input method', () => pressKey('Process'), false],
  ['is in a menu', () => open('menu'), false],
  ['is in the list of a select field', () => open('listbox'), false],
  ['has gone to another tab', () => useWorkbench.setState({ activeTabId: 'tasks' }), false],
])('an agent that the user has asked for comes to the front when the user %s', async (_, meanwhile, inFront) => {
  // The user acts while the folder is being made, so after asking for the agent and before its tab
  // opens.
  function makeWorktree() {
    meanwhile();
    return { path: '/worktrees/ALP-4', branch: 'fix' };
  }
  const { params } = await launch({}, { handlers: { 'taskgit:ensure-worktree': makeWorktree } });
  const { tabs, activeTabId } = useWorkbench.getState();
  expect(activeTabId === tabs[0]!.id).toBe(inFront);
  // A tab that stays in the background is marked with startHidden. It still counts as asked for,
  // so it has no unasked mark.
  expect(params).toMatchObject({ cwd: '/worktrees/ALP-4', ...(!inFront && { startHidden: 1 }) });
  expect(params).not.toHaveProperty('unasked');
});

test('a blank model means the default, and a tool that takes no prompt gets its brief through the clipboard', async () => {
  const copy = vi.spyOn(navigator.clipboard, 'writeText');
  // The blank model overrides the profile's 'opus' and is recorded as null, unlike a model that is
  // left out. The additional input is trimmed.
  const { recorded, params } = await launch({ model: ' ', extra: ' Hurry ' }, { profiles: [{ ...profile, cli: 'aider' }] });
  expect(recorded).toEqual([
    { purpose: 'work', agent_profile_id: 1, cli: 'aider', model: null, instructions: 'Hurry', from_session_id: null },
  ]);
  expect(params).not.toHaveProperty('model');
  expect(copy).toHaveBeenCalledWith(params!.prompt);

  // Copying may fail, for one call here. The user is then told to copy the brief by hand.
  copy.mockRejectedValueOnce(new Error('The page has no focus.'));
  await launch({}, { profiles: [{ ...profile, cli: 'aider' }] });
  expect(toast.getHistory().at(-1)).toMatchObject({ title: expect.stringMatching(/^Dev .* Copy the brief/) as string });
});

test('a start that nobody asked for leaves the clipboard alone, and so does one without a profile', async () => {
  const copy = vi.spyOn(navigator.clipboard, 'writeText').mockClear();
  await launch({ asked: false }, { profiles: [{ ...profile, name: 'Aider', cli: 'aider', is_builtin: true }] });
  expect(toast.getHistory().at(-1)).toMatchObject({ title: expect.stringMatching(/^Aider .* Copy the brief/) as string });
  // No profile here uses this tool, so it gets the short prompt. Its tab has that prompt, and the
  // clipboard stays untouched.
  const short = await after(() => startAgentOnTask({ id: 'gemini', name: 'Gemini CLI' }, { id: 40, source: 'qd' }), {});
  expect(short.params).toHaveProperty('prompt');
  expect(copy).not.toHaveBeenCalled();
});

test("an agent tool starts with its profile's instructions, and without them only if the server says that there are none", async () => {
  const tool = { id: 'claude', name: 'Claude Code' };
  const start = (source: Source, profiles: object[] | null) =>
    after(() => startAgentOnTask(tool, { id: 40, source }), { profiles });
  const told = async (source: Source, profiles: object[] | null) => (await start(source, profiles)).params?.prompt;
  // The class [^] also matches line breaks, so the task's text and the instructions may be in
  // different paragraphs.
  expect(await told('qd', [profile])).toMatch(/As it is now[^]*NEVER push to main\./);
  expect(await told('qd', [])).toMatch(/^Work on Quorvel task #4/);
  // For a task on v4 the profiles are not needed, and their failed loading does not matter. On qd
  // the same failure stops the start, since instructions could otherwise be skipped unnoticed.
  expect(await told('v4', null)).toMatch(/^Work on Quorvel task #4/);
  expect(await told('qd', null)).toBeUndefined();
  expect(toast.getHistory().at(-1)).toMatchObject({ title: "Could not load the agents' instructions: Timed out." });
  // Answers the request for profiles successfully but without a list. That does not say that there
  // are none, so the agent must not start.
  const halfThere: Partial<AllHandlers> = {
    'api:request': ({ path }) => ({ ok: true, status: 200, data: { data: path.endsWith('/detail') ? task : {}, success: true } }),
  };
  const start40 = () => startAgentOnTask(tool, { id: 40, source: 'qd' });
  expect((await after(start40, { handlers: halfThere })).params).toBeUndefined();

  const light = await after(() => startToolOnTask(tool, { id: 40, source: 'qd' }), {});
  expect(light).toMatchObject({ recorded: [], params: { prompt: expect.stringMatching(/^Work on Quorvel task #4/) as string } });

  // The checkout is a folder in which no tool can start, so the task's worktree is used instead.
  const notes = { title: 'Review', prompt: 'Address these notes.', checkout: '/gone' };
  const { params } = await after(() => startAgentWithRequest(tool, task as TaskDetail, notes), {});
  expect(params).toMatchObject({ cwd: '/worktrees/ALP-4', prompt: 'Address these notes.' });
});

test('the agent that the user has chosen by name starts, even if the task has another one by now', async () => {
  const start = () => startProfileOnTask(1, { id: 40, source: 'qd' });
  // The other profile is both first in the list and assigned to the task, so neither can lead to
  // profile 1 by chance.
  const { recorded } = await after(start, { profiles: [{ ...profile, id: 2 }, profile], assigned: { id: 2 } });
  expect(recorded).toMatchObject([{ agent_profile_id: 1 }]);
});

test("a task's status follows its agent, unless somebody has set it while the agent's folder was created", async () => {
  const statuses = [1, 2, 3].map(id => ({ id, status_master_id: id }));
  // Returns the status that the server holds after a start during which somebody has set it to
  // setMeanwhile.
  async function statusAfterStart(setMeanwhile: number): Promise<number> {
    let status = 1;
    const handlers: Partial<AllHandlers> = {
      'taskgit:ensure-worktree'() {
        // Falls between the launch and the change of status. Setting it to 1 again stands for
        // nobody having touched it.
        status = setMeanwhile;
        return { path: '/worktrees/ALP-4', branch: 'fix' };
      },
      'api:request'({ path, method, body }) {
        if (method === 'PATCH') status = (body as { custom_status_id: number }).custom_status_id;
        // Requests other than the detail all get the list of statuses, which is enough for this
        // start.
        const data = path.endsWith('/detail') ? { ...task, custom_status_id: status } : statuses;
        return { ok: true, status: 200, data: { success: true, data } };
      },
    };
    await after(() => startToolOnTask({ id: 'claude', name: 'Claude Code' }, { id: 40, source: 'qd' }), { handlers });
    return status;
  }
  // An untouched status moves on from 1 to 2; the 3 that somebody has set in the meantime stays.
  expect([await statusAfterStart(1), await statusAfterStart(3)]).toEqual([2, 3]);
});

test("an agent on a merged task is told that it is not on the task's branch, and so is its user", async () => {
  const info = vi.spyOn(toast, 'info');
  // For a merged task the answer is the project's own folder on its main branch instead of a
  // worktree.
  const handlers: Partial<AllHandlers> = { 'taskgit:ensure-worktree': () => ({ path: '/shop', branch: 'main', merged: true }) };
  const { params } = await launch({ purpose: 'fix' }, { handlers });
  expect(params).toMatchObject({
    cwd: '/shop',
    prompt: expect.stringMatching(/Commit changes only to a new branch.* if the folder lacks the merge, /),
  });
  expect(info).toHaveBeenCalledWith(expect.stringContaining("the project's own folder"));
  // The control: with the default worktree, the same purpose gets no such rule.
  expect((await launch({ purpose: 'fix' })).params!.prompt).not.toContain('is merged');
});

test('a thread is grouped by local day, and lists a spin-off only until it has a session', () => {
  // Months count from 0, so 4 is May. The time is built as local time and only then converted, so
  // the days come out the same in every time zone.
  const at = (day: number, hour: number, minute = 0) => new Date(2026, 4, day, hour, minute).toISOString();
  const sessions = [
    { id: 1, started_at: at(9, 23) },
    { id: 2, started_at: null, last_event_at: at(10, 11) },
  ] as ThreadSession[];
  // Seen from noon, the first was created ten minutes ago and still waits, and the second is
  // twelve hours old and counts as never started. The third already has session 2 and must not be
  // listed.
  const spinoffs = [
    { id: 3, created: at(10, 11, 50), session_ids: [] },
    { id: 4, created: at(10, 0), session_ids: [] },
    { id: 5, created: at(10, 11), session_ids: [2] },
  ] as Spinoff[];
  const now = Date.parse(at(10, 12));
  // Shortens each entry to one value: the id for a session, neverStarted for a spin-off.
  const told = threadDays({ sessions, spinoffs }, now).map(({ key, entries }) => [
    dayLabel(key, now),
    ...entries.map(entry => ('session' in entry ? entry.session.id : entry.neverStarted)),
  ]);
  // The newest come first, by day and within a day: 11:50, 11:00 and 0:00. Session 2 has no start
  // time and is placed by its last event.
  expect(told).toEqual([
    ['Today', false, 2, true],
    ['Yesterday', 1],
  ]);
});
