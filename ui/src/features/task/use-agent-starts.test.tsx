// @vitest-environment happy-dom
import { renderHook, waitFor } from '@testing-library/react';
import { beforeAll, expect, test } from 'vitest';
import type { ApiRequest } from '#contract/data.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import type { Source } from '../../api/source.js';
import { TASK_AGENT_NO_RIGHTS_MESSAGE } from '../../shared/agents/task-agents.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { useAgentStarts } from './use-agent-starts.js';

/**
 * The cli is what ties a profile to an installed tool: it has to equal that tool's id.
 */
const profile = (id: number, name: string, cli: string) => ({ id, name, cli, kind: 'cli', is_active: true });
const tool = (id: string, name: string, installed: boolean) => ({
  id,
  name,
  installed,
  path: null,
  bin: id,
  vendor: `${name} Inc.`,
});

/** The agents of tasks 1 and 2 can run here, that of task 3 cannot. The user may not change task 2. */
const agents = { 1: profile(7, 'Coder', 'claude'), 2: profile(7, 'Coder', 'claude'), 3: profile(8, 'Reader', 'gemini') };
/**
 * Keyed by the last segment of the requested path, which is how the fake request handler below
 * picks its answer. A path that ends in anything else gets undefined as its data.
 */
const answers: Record<string, unknown> = {
  'task-agents': agents,
  'task-qa-agents': {},
  'task-agent-rights': { 1: true, 2: false, 3: true },
  'agent-profiles': { profiles: [profile(7, 'Coder', 'claude'), profile(8, 'Reader', 'gemini')] },
};
beforeAll(() => {
  fakeQv({
    'tools:list': async () => ({
      shells: [],
      agents: [tool('claude', 'Claude', true), tool('gemini', 'Gemini', false)],
      workspaces: [{ ...tool('orca', 'Orca', true), mode: 'external' }],
    }),
    'tools:icons': async () => ({}),
    'api:request': async ({ path }: ApiRequest) => ({
      ok: true,
      status: 200,
      data: { success: true, data: answers[path.split('/').at(-1)!] },
    }),
  });
});

/**
 * Renders the hook for one task and waits until its entries are there. Both results are functions
 * that read the latest render, so a test can go on waiting for a later change.
 */
async function startsOf(id: number, source: Source = 'qd') {
  // The cast lets a task with only these few fields stand for a whole one.
  const task = { id, source, project: {} } as TaskDetail;
  const { result } = renderHook(() => useAgentStarts(task));
  const rows = () => result.current.sections.flat().map(({ label, hint, disabled }) => [label, hint, Boolean(disabled)]);
  // For qd, the four rows are the assigned agent, Claude, Orca and the line about agents that are
  // not installed. A v4 task lacks the first, which leaves three.
  await waitFor(() => expect(rows().length).toBe(source === 'qd' ? 4 : 3));
  return { own: () => result.current.own?.profile.name, rows };
}

/**
 * The rows that stay the same in every test, whatever the task's agent or the user's rights.
 */
const others = [
  ['Orca', 'Own window', false],
  ['1 more agent supported', undefined, true],
];

test("the task's own agent starts with one click when its tool is installed", async () => {
  const ready = await startsOf(1);
  expect(ready.own()).toBe('Coder');
  expect(ready.rows()).toEqual([
    ['Coder (assigned)', 'Assigned to this task', false],
    ['Claude', 'Claude Inc.', false],
    ...others,
  ]);
  // Gemini is listed as not installed, so the agent of task 3 is still shown but is disabled and
  // not offered as the task's own.
  const missing = await startsOf(3);
  expect(missing.own()).toBeUndefined();
  expect(missing.rows()[0]).toEqual(['Reader (assigned)', 'Its CLI is not installed here', true]);
});

test('a user who may not change the task starts no agents on it, but can open workspaces', async () => {
  const { own, rows } = await startsOf(2);
  // The number of rows does not depend on the user's rights, so startsOf may return before the
  // rights have arrived. This waits for them before the rows are compared.
  await waitFor(() => expect(own()).toBeUndefined());
  expect(rows()).toEqual([
    ['Coder (assigned)', TASK_AGENT_NO_RIGHTS_MESSAGE, true],
    ['Claude', TASK_AGENT_NO_RIGHTS_MESSAGE, true],
    ...others,
  ]);
});

test('tasks of v4 have no agent of their own', async () => {
  const { own, rows } = await startsOf(1, 'v4');
  expect([own(), rows()]).toEqual([undefined, [['Claude', 'Claude Inc.', false], ...others]]);
});
