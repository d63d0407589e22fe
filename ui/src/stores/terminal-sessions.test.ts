/*
 * Tests the terminal session registry against a fake `window.qv.terminal`, with the test in the
 * role of the main process. Each start request stays open in `starts` until a test settles it, so
 * answers can come late or out of order. The handlers that the registry passes to `onData` and
 * `onExit` are kept in `data` and `exit`, and tests call them with the id that an earlier answer
 * gave.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { CreatedTerminal } from '#contract/terminal.js';
import type * as Registry from './terminal-sessions.js';

let registry: typeof Registry;
let starts: { resolve: (started: CreatedTerminal) => void; reject: (error: Error) => void }[];
let data: (message: { id: number; data: string }) => void;
let exit: (message: { id: number; exitCode: number }) => void;
const kill = vi.fn();
const parsed = vi.fn();

beforeEach(async () => {
  starts = [];
  kill.mockClear();
  parsed.mockClear();
  const create = () => new Promise<CreatedTerminal>((resolve, reject) => starts.push({ resolve, reject }));
  const terminal = {
    create,
    kill,
    parsed,
    resize: () => {},
    onData: (f: typeof data) => (data = f),
    onExit: (f: typeof exit) => (exit = f),
  };
  vi.stubGlobal('window', { qv: { terminal } });
  // Makes the import below run the module again, so no session of an earlier test remains. The
  // stub is already in place if the module subscribes while it loads.
  vi.resetModules();
  registry = await import('./terminal-sessions.js');
});

const ensure = (key = 'a') => registry.ensureTerminalSession(key, { toolId: 'bash' });
const textOf = ({ buffer }: Registry.TerminalSession) =>
  buffer
    .replay()
    .map(({ text }) => text)
    .join('');
/**
 * The id follows from the position of the request: `answer(0)` gives id 1, `answer(1)` gives id 2.
 */
const answer = (at: number) => starts[at]!.resolve({ id: at + 1, pid: at + 1, name: 'Bash', cwd: '/' });

test('views with the same key share one process and its last output', async () => {
  const both = [ensure(), ensure()];
  answer(0);
  const [one, other] = await Promise.all(both);
  expect(one).toBe(other);
  expect(starts).toHaveLength(1);
  expect(registry.terminalEnd('a')).toBeNull();
  data({ id: 1, data: 'x'.repeat(300_000) });
  data({ id: 1, data: 'end' });
  // Of the 300,003 characters, the newest 262,144 (256 × 1024) are kept, so the cut is at the
  // start.
  expect(textOf(one!)).toHaveLength(262_144);
  expect(textOf(one!).endsWith('xend')).toBe(true);
  exit({ id: 1, exitCode: 3 });
  // An ended session keeps its key, so opening a view again shows its end and starts nothing.
  await ensure();
  expect(starts).toHaveLength(1);
  expect([registry.terminalEnd('a'), registry.terminalEnd('b')]).toEqual([{ exitCode: 3 }, null]);
});

test('a failed start says why, and the next view starts again', async () => {
  const first = ensure();
  // Electron puts such a prefix before an error of the main process. The user should see only the
  // last part.
  starts[0]!.reject(new Error("Error invoking remote method 'term:create': Error: Try again in a moment."));
  expect((await first).error).toBe('Try again in a moment.');
  expect(registry.terminalEnd('a')).toEqual({ error: 'Try again in a moment.' });
  const second = ensure();
  answer(1);
  expect(await second).toMatchObject({ ptyId: 2, error: null });
});

test('a program counts as silent once it has drawn nothing for five minutes, even if its title blinks', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const started = ensure();
  answer(0);
  await started;
  const after = (ms: number, output: string) => {
    vi.advanceTimersByTime(ms);
    data({ id: 1, data: output });
    return registry.isTerminalSilent('a');
  };
  expect(after(299_000, '\x1b[2K*')).toBe(false);
  // Now 299 s after the drawing. The two titles, ended by BEL and by ST, must not restart the
  // count.
  expect(after(299_000, '\x1b]0;Ready\x07\x1b]0;\x1b\\')).toBe(false);
  // 299 + 1 = 300 s since the drawing. Had the titles counted, it would be 1 s.
  expect(after(1000, '\x1b]0;Ready\x07')).toBe(true);
  exit({ id: 1, exitCode: 0 });
  expect(registry.isTerminalSilent('a')).toBe(false);
});

test('a terminal that is closed while it starts does not keep running', async () => {
  const closed = ensure();
  registry.killTerminalSession('a');
  const reopened = ensure();
  // The reopened terminal gets id 2 first. Then the closed one's process arrives late as id 1, and
  // only that one may be killed.
  answer(1);
  answer(0);
  await Promise.all([closed, reopened]);
  expect(kill.mock.calls).toEqual([[1]]);
});

test('closing an old view keeps the listener of the new one', async () => {
  const started = ensure();
  answer(0);
  await started;
  const [old, next] = [vi.fn(), vi.fn()];
  const stopOld = registry.onTerminalOutput('a', old);
  registry.onTerminalOutput('a', next);
  stopOld();
  data({ id: 1, data: 'hello' });
  expect([old.mock.calls, next.mock.calls]).toMatchObject([[], [[{ data: 'hello' }]]]);
});

test('output is acknowledged once: when a view has parsed it, when the view is closed, and at once without one', async () => {
  const started = ensure();
  answer(0);
  await started;
  const callbacks: (() => void)[] = [];
  const stop = registry.onTerminalOutput('a', event => 'data' in event && callbacks.push(event.parsed));
  for (const size of [40_000, 50_000]) data({ id: 1, data: 'x'.repeat(size) });
  expect(parsed).not.toHaveBeenCalled();
  callbacks[0]!();
  stop();
  // Closing the view has already acknowledged these 50,000 characters, so this late callback must
  // add nothing.
  callbacks[1]!();
  data({ id: 1, data: 'x'.repeat(60_000) });
  expect(parsed.mock.calls.map(([, chars]) => chars)).toEqual([40_000, 50_000, 60_000]);
});

test('a replay begins with the modes that a program has set in output that is no longer kept', async () => {
  const started = ensure();
  answer(0);
  const terminal = await started;
  // The full reset `\x1bc` cancels mode 1003, the last change of mode 25 wins, and 2026 is not
  // replayed.
  data({ id: 1, data: '\x1b[?1003h\x1bc\x1b[?1049;2004h\x1b[?25l\x1b[?2026h\x1b[?25h' });
  for (let i = 0; i < 300; i++) data({ id: 1, data: 'x'.repeat(1000) });
  expect(textOf(terminal)).toBe(`\x1b[?1049h\x1b[?2004h\x1b[?25h${'x'.repeat(262_144)}`);
});

test('each text is replayed at its size, and the oldest ones together after many changes', async () => {
  const started = ensure();
  answer(0);
  const terminal = await started;
  for (let cols = 1; cols <= 150; cols++) {
    registry.resizeTerminalSession('a', cols, 9);
    for (const text of [`${cols}`, ' ']) data({ id: 1, data: text });
  }
  const replayed = terminal.buffer.replay();
  // The texts of columns 1 to 49 are merged into the piece of column 50, which leaves 101 pieces,
  // 50 to 150, without losing text.
  expect(replayed.map(({ size }) => size?.cols)).toEqual(Array.from({ length: 101 }, (_, i) => i + 50));
  expect(replayed.at(-1)!.text).toBe('150 ');
  expect(textOf(terminal)).toBe(Array.from({ length: 150 }, (_, i) => `${i + 1} `).join(''));
});
