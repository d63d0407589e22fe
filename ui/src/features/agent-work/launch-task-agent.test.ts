// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import type { AllHandlers } from '#contract/channels.js';
import { NOT_A_REPOSITORY } from '#contract/taskgit.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import type { AgentProfile, Spinoff, ThreadSession } from '../../api/agent-board-records.js';
import { readTaskDetail, type TaskDetail } from '../../api/task-detail.js';
import type { Tab } from '../../stores/tabs.js';
import { useWorkbench } from '../../stores/workbench.js';
import { launchTaskAgent, type AgentLaunchOptions } from './launch-task-agent.js';
import { threadDays } from './thread-days.js';

const project = { id: 11, uniq_id: 'p', name: 'Alpha', short_name: 'ALP' };
const task: TaskDetail = { ...readTaskDetail({ id: 40, uniq_id: 'u', case_no: 4, title: 'Fix login', project }), source: 'qd' };
const profile = { id: 1, name: 'Dev', cli: 'claude', model: 'opus', instructions: null } as AgentProfile;
const failing = (sentence: string) => () => Promise.reject(new Error(sentence));

async function launch(options: Partial<AgentLaunchOptions>, handlers: Partial<AllHandlers> = {}) {
  const recorded: unknown[] = [];
  fakeQv({
    'folder:get': () => '/shop',
    'taskgit:ensure-worktree': () => ({ path: '/worktrees/ALP-4', branch: 'fix' }),
    'agents:task-folder': key => `/own/${key}`,
    'api:request': ({ body }) => {
      recorded.push(body);
      return { ok: true, status: 200, data: { success: true, data: { uuid: 'spin' } } };
    },
    ...handlers,
  });
  useWorkbench.setState({ tabs: [] });
  const error = await launchTaskAgent({ task, purpose: 'work', profile, ...options }).then(
    () => undefined,
    (e: Error) => e.message,
  );
  const [tab] = useWorkbench.getState().tabs as Tab<'terminal'>[];
  return { recorded, params: tab?.params, error };
}

test.each<[string, Partial<AgentLaunchOptions>, Partial<AllHandlers>, string]>([
  ['the worktree', {}, {}, '/worktrees/ALP-4'],
  ['the folder of the session before', { localFrom: { cwd: '/before' } }, {}, '/before'],
  ['a linked folder that is no repository', {}, { 'taskgit:ensure-worktree': failing(NOT_A_REPOSITORY) }, '/shop'],
  ['a folder of its own without a linked one', {}, { 'folder:get': () => null }, '/own/ALP-4'],
])('an agent works in %s', async (_, options, handlers, cwd) => {
  expect((await launch(options, handlers)).params).toMatchObject({ cwd, spinoffRef: 'spin', model: 'opus' });
});

test.each<[Partial<AllHandlers>, string]>([
  [{ 'folder:get': () => null }, "Link a code folder to Alpha first (task Git panel), so the agent works on the task's code."],
  [{ 'taskgit:ensure-worktree': failing('The disk is full.') }, 'The disk is full.'],
])('without a folder nothing is recorded and nothing opens', async (handlers, error) => {
  expect(await launch({ purpose: 'review' }, handlers)).toEqual({ recorded: [], params: undefined, error });
});

test('an agent that may not start by itself leaves no record and no tab', async () => {
  const handlers = { 'tools:unasked-start': () => 'Its rules cannot be read.' };
  expect(await launch({ inBackground: true }, handlers)).toEqual({
    recorded: [],
    params: undefined,
    error: 'Its rules cannot be read.',
  });
  expect((await launch({}, handlers)).error).toBeUndefined();
});

test('a blank model means the default, and a tool without prompts finds its brief on the clipboard', async () => {
  const copy = vi.spyOn(navigator.clipboard, 'writeText');
  const { recorded, params } = await launch({ model: ' ', extra: ' Hurry ', profile: { ...profile, cli: 'aider' } });
  expect(recorded).toEqual([
    { purpose: 'work', agent_profile_id: 1, cli: 'aider', model: null, instructions: 'Hurry', from_session_id: null },
  ]);
  expect(params).not.toHaveProperty('model');
  expect(copy).toHaveBeenCalledWith(params!.prompt);
});

test('a thread is grouped by local day, and a spin-off stands in it only until it has a session', () => {
  const at = (day: number, hour: number, minute = 0) => new Date(2026, 4, day, hour, minute).toISOString();
  const sessions = [
    { id: 1, started_at: at(9, 23) },
    { id: 2, started_at: null, last_event_at: at(10, 11) },
  ] as ThreadSession[];
  const spinoffs = [
    { id: 3, created: at(10, 11, 50), session_ids: [] },
    { id: 4, created: at(10, 0), session_ids: [] },
    { id: 5, created: at(10, 11), session_ids: [2] },
  ] as Spinoff[];
  const days = threadDays({ sessions, spinoffs }, Date.parse(at(10, 12)));
  const told = days.map(({ label, entries }) => [
    label,
    ...entries.map(entry => ('session' in entry ? entry.session.id : entry.neverStarted)),
  ]);
  expect(told).toEqual([
    ['Today', false, 2, true],
    ['Yesterday', 1],
  ]);
});
