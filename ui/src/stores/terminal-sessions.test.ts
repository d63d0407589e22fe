import { beforeEach, expect, test, vi } from 'vitest';
import type { CreatedTerminal } from '#contract/terminal.js';
import type * as Registry from './terminal-sessions.js';

let registry: typeof Registry;
let starts: { resolve: (started: CreatedTerminal) => void; reject: (error: Error) => void }[];
let data: (message: { id: number; data: string }) => void;
let exit: (message: { id: number; exitCode: number }) => void;
const kill = vi.fn();

beforeEach(async () => {
  starts = [];
  kill.mockClear();
  const create = () => new Promise<CreatedTerminal>((resolve, reject) => starts.push({ resolve, reject }));
  const terminal = { create, kill, onData: (f: typeof data) => (data = f), onExit: (f: typeof exit) => (exit = f) };
  vi.stubGlobal('window', { qv: { terminal } });
  vi.resetModules();
  registry = await import('./terminal-sessions.js');
});

const ensure = (key = 'a') => registry.ensureTerminalSession(key, { toolId: 'bash' });
const answer = (at: number) => starts[at]!.resolve({ id: at + 1, name: 'Bash', cwd: '/' });

test('views of one key share one process, and the last of its output', async () => {
  const both = [ensure(), ensure()];
  answer(0);
  const [one, other] = await Promise.all(both);
  expect(one).toBe(other);
  expect(starts).toHaveLength(1);
  expect(registry.terminalExitStatus('a')).toBeNull();
  data({ id: 1, data: 'x'.repeat(300_000) });
  data({ id: 1, data: 'end' });
  expect(one!.buffer).toHaveLength(262_144);
  expect(one!.buffer.endsWith('xend')).toBe(true);
  exit({ id: 1, exitCode: 3 });
  await ensure();
  expect(starts).toHaveLength(1);
  expect([registry.terminalExitStatus('a'), registry.terminalExitStatus('b')]).toEqual([3, undefined]);
});

test('a failed start says why, and the next view starts again', async () => {
  const first = ensure();
  starts[0]!.reject(new Error("Error invoking remote method 'term:create': Error: Try again in a moment."));
  expect((await first).error).toBe('Try again in a moment.');
  expect(registry.terminalExitStatus('a')).toBe(-1);
  const second = ensure();
  answer(1);
  expect(await second).toMatchObject({ ptyId: 2, error: null });
});

test('a terminal that was closed while it started does not run on unseen', async () => {
  const closed = ensure();
  registry.killTerminalSession('a');
  const reopened = ensure();
  answer(1);
  answer(0);
  await Promise.all([closed, reopened]);
  expect(kill.mock.calls).toEqual([[1]]);
});

test('the end of an old view leaves the listener of the new one', async () => {
  const started = ensure();
  answer(0);
  await started;
  const [old, next] = [vi.fn(), vi.fn()];
  const stopOld = registry.onTerminalOutput('a', old);
  registry.onTerminalOutput('a', next);
  stopOld();
  data({ id: 1, data: 'hello' });
  expect([old.mock.calls, next.mock.calls]).toEqual([[], [[{ data: 'hello' }]]]);
});
