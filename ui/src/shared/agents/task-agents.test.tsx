// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, renderHook, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ApiRequest } from '#contract/data.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { KitProvider } from '../../kit/provider.js';

const BASE = '/agent-board/api';
const agent = (id: number, name: string) => ({ id, name, cli: 'claude_code', kind: 'cli', is_active: true });
const idsIn = ({ query }: ApiRequest) => String(query?.['ids']).split(',').map(Number);

/** The agents of the tasks on the desktop server. */
let dev: Record<number, object | null>;
let rights: Record<number, unknown>;
let failing: RegExp | null;
let sent: string[];
/** Answers wait for this, but have the values of when they were asked for. */
let delay: Promise<void> | null = null;
function answer(request: ApiRequest): unknown {
  const { method, path, body } = request;
  if (method === 'PUT') dev[12] = (body as { agent_profile_id: number | null }).agent_profile_id ? agent(2, 'Codex') : null;
  if (path.endsWith('/task-agents')) return Object.fromEntries(idsIn(request).map(id => [id, dev[id]]));
  if (path.endsWith('/task-qa-agents')) return { 12: agent(3, 'Gemini') };
  if (path.endsWith('/task-agent-rights')) return rights;
  if (path.endsWith('/agent-profiles'))
    return { profiles: [agent(1, 'Claude'), agent(2, 'Codex'), { ...agent(4, 'Old'), is_active: false }] };
  return dev[12] ?? null;
}
const shortOf = ({ method, path, query }: ApiRequest) =>
  `${method} ${path.replace(BASE, '')}${query?.['ids'] ? ` ${String(query['ids']).split(',').length}` : ''}`;

// Each test has a page of its own, with nothing looked up yet.
let agents: typeof import('./task-agents.js');
let field: typeof import('./AgentField.js');
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const takeSent = () => sent.splice(0);

beforeEach(async () => {
  vi.useFakeTimers();
  vi.resetModules();
  [dev, rights, failing, sent] = [{ 12: agent(1, 'Claude') }, {}, null, []];
  fakeQv({
    'tools:icons': async () => ({}),
    'api:request': async (request: ApiRequest) => {
      sent.push(shortOf(request));
      if (failing?.test(request.path)) return { ok: false, status: 500, data: { error: 'Broken.' } };
      const data = answer(request);
      await delay;
      return { ok: true, status: 200, data: { success: true, data } };
    },
  });
  agents = await import('./task-agents.js');
  field = await import('./AgentField.js');
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test('the requests of several screens are sent in batches of 200, each id once', async () => {
  const ids = Array.from({ length: 450 }, (_, i) => i + 1);
  const all = renderHook(() => agents.useTaskAgents(ids, 'qd'));
  const qa = renderHook(() => agents.useTaskQaAgents([12, 13], 'qd'));
  await pass(49);
  expect(takeSent()).toEqual([]);
  await pass(1);
  expect(takeSent()).toEqual([200, 200, 50].flatMap(n => [`GET /task-qa-agents ${n}`, `GET /task-agents ${n}`]));
  expect([all.result.current.get(12)?.name, all.result.current.get(450)]).toEqual(['Claude', null]);
  expect([qa.result.current.get(12)?.name, qa.result.current.get(13)]).toEqual(['Gemini', null]);
  renderHook(() => agents.useTaskAgents([449, 3], 'qd'));
  await pass(60_000);
  expect(takeSent()).toEqual([]);
});

test.each([
  ['another screen asks', () => void renderHook(() => agents.useTaskAgents([12], 'qd'))],
  ['the user comes back', () => act(() => void window.dispatchEvent(new Event('focus')))],
])('after a failure the tasks have no agent, and are requested again when %s 30 s later', async (_, askAgain) => {
  failing = /task-agents/;
  const { result } = renderHook(() => agents.useTaskAgents([12], 'qd'));
  await pass(50);
  expect([takeSent().length, result.current.get(12)]).toEqual([2, null]);
  failing = null;
  await pass(29_000);
  askAgain();
  await pass(2000);
  expect(takeSent()).toEqual([]);
  askAgain();
  await pass(50);
  expect([takeSent().length, result.current.get(12)?.name]).toEqual([2, 'Claude']);
});

test('the agent that a colleague has chosen is shown when the user comes back, and the old one until the server has answered', async () => {
  const { result } = renderHook(() => agents.useTaskAgents([12], 'qd'));
  const comeBack = () => act(() => void window.dispatchEvent(new Event('focus')));
  const shown = () => result.current.get(12)?.name;
  await pass(50);
  dev[12] = agent(2, 'Codex');
  await pass(10_000);
  let release!: () => void;
  delay = new Promise<void>(resolve => (release = resolve));
  comeBack();
  await pass(1000);
  takeSent();
  comeBack();
  await pass(1000);
  expect([shown(), takeSent()]).toEqual(['Claude', []]);
  release();
  await pass(0);
  expect(shown()).toBe('Codex');
  failing = /task-agents/;
  await pass(10_000);
  comeBack();
  await pass(50);
  expect([takeSent().length, shown()]).toEqual([2, 'Codex']);
});

test('tasks of v4 have no agents, and no requests are sent for them', async () => {
  const { result } = renderHook(() => [
    agents.useTaskAgents([12], 'v4').get(12) ?? null,
    agents.useTaskAgentRights([12], 'v4').get(12),
    agents.useCanEditTaskAgent(12, 'v4'),
  ]);
  await pass(1000);
  expect([result.current, takeSent()]).toEqual([[null, undefined, true], []]);
});

test('the user may change the agent if the server says so, or while it has not answered', async () => {
  rights = { 1: true, 2: 'yes', 3: false };
  const { result } = renderHook(() => [1, 2, 3, 4].map(id => agents.useCanEditTaskAgent(id, 'qd')));
  expect(result.current).toEqual([true, true, true, true]);
  await pass(50);
  expect(result.current).toEqual([true, false, false, false]);
  expect(takeSent()).toEqual(['GET /task-agent-rights 4']);
});

test('a new agent is shown at once, even while an older answer is still to come', async () => {
  const { result } = renderHook(() => agents.useTaskAgents([12], 'qd'));
  let release!: () => void;
  delay = new Promise<void>(resolve => (release = resolve));
  await pass(50);
  delay = null;
  await act(() => agents.assignTaskAgent({ id: 12, uniq_id: 'u12' }, 2));
  expect(result.current.get(12)?.name).toBe('Codex');
  release();
  await pass(49);
  expect(result.current.get(12)?.name).toBe('Codex');
  takeSent();
  await pass(1);
  expect([takeSent(), result.current.get(12)?.name]).toEqual([['GET /task-qa-agents 1', 'GET /task-agents 1'], 'Codex']);
  expect(await agents.assignTaskAgentIfUnset({ id: 12, uniq_id: 'u12' }, 1)).toBe(false);
  expect(takeSent()).toEqual(['GET /tasks/u12/agent']);
});

test('the field offers active agents, saves the choice, and keeps it when a refresh fails', async () => {
  const { AgentField } = field;
  failing = /u12/;
  await act(async () =>
    render(
      <KitProvider>
        <AgentField taskId={12} taskUniqId="u12" source="qd" />
      </KitProvider>,
    ),
  );
  expect(screen.getByText('Unavailable').title).toBe('Broken.');
  failing = null;
  const changed = () => act(async () => void window.dispatchEvent(new CustomEvent('qv:task-agent-changed')));
  await changed();
  const select = screen.getByRole('combobox', { name: 'Agent' });
  expect(select.textContent).toBe('Claude');
  fireEvent.keyDown(select, { key: 'Enter' });
  expect(screen.getAllByRole('option').map(option => option.textContent)).toEqual(['No agent', 'Claude', 'Codex']);
  takeSent();
  await act(async () => void fireEvent.keyDown(screen.getAllByRole('option')[2]!, { key: 'Enter' }));
  expect(takeSent()).toEqual(['PUT /tasks/u12/agent', 'GET /agent-profiles', 'GET /tasks/u12/agent']);
  failing = /u12/;
  await changed();
  expect(select.textContent).toBe('Codex');
  failing = null;
  await act(async () => fireEvent.click(screen.getByRole('button', { name: 'Retry loading agent' })));
  expect(screen.queryByRole('button', { name: 'Retry loading agent' })).toBeNull();
});
