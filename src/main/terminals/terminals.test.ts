// Real programs in real pseudo-terminals. The tests take the place of the page.
import { spawnSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { newFolder } from '../../../dev/test-folder.js';
import type { Push, Pushes } from '../../contract/channels.js';
import type { TerminalRequest } from '../../contract/terminal.js';
import { sendSignal } from '../../system/process-groups.js';
import type { BridgeInfo } from '../bridge/info.js';
import { programName } from './busy.js';
import { createTerminals, type TerminalsOptions } from './terminals.js';

const BRIDGE = { apiUrl: 'http://127.0.0.1:1/api', mcpUrl: 'http://127.0.0.1:1/mcp', token: 'secret' } as BridgeInfo;

/** The tool "shell" is an interactive bash. The tool "agent" runs its prompt as a script. */
function setUp({
  toolset,
  bridge = BRIDGE,
  lagging = false,
}: { toolset?: string; bridge?: BridgeInfo | null; lagging?: boolean } = {}) {
  const home = newFolder();
  // Text by terminal id, joined in the order of the pushes.
  const output = new Map<number, string>();
  const exits = new Map<number, { exitCode: number; text: string }>();
  const push: Push = async (channel, payload) => {
    const { id, data, exitCode } = payload as Pushes['term:data'] & Pushes['term:exit'];
    // The text is copied at the moment of the exit, so output that is pushed later is missing from
    // it and fails the tests that compare the end.
    if (channel === 'term:exit') return void exits.set(id, { exitCode, text: output.get(id) ?? '' });
    output.set(id, (output.get(id) ?? '') + data);
    // Acknowledging in a later turn keeps receiving and parsing apart, as `createOutputFlow`
    // expects. With `lagging`, a test has to acknowledge by itself, or the output stops at the
    // limit.
    if (!lagging) setImmediate(() => terminals.acknowledgeOutput(id, data.length));
  };
  // The two environments differ on purpose. `env` has a task id that `prepareStart` must drop, and
  // START_FILES_READ, by which a test can tell which of the two a program got.
  const agents: TerminalsOptions['agents'] = {
    defaultCwd: () => home,
    env: { PATH: '/usr/bin:/bin', HOME: home, QUORVEL_TASK_ID: 'inherited', START_FILES_READ: 'yes' },
    shellEnv: { PATH: '/usr/bin:/bin', HOME: home },
    catalogueWith: async () => ({
      shells: [{ id: 'shell', name: 'Bash', installed: true, path: '/bin/bash' }],
      agents: [],
      workspaces: [],
    }),
    // The value names the tool it was asked for, which shows that `prepareStart` passes null for a
    // shell.
    accountEnv: (cli, id) => (id ? { ACCOUNT: `${id} for ${cli}` } : {}),
    // The prompt becomes the script of `sh -c`, so each test can choose what its agent does.
    async resolveLaunch(toolId, { prompt = '' } = {}) {
      if (toolId === 'shell') return { file: '/bin/bash', args: ['--norc'], name: 'Bash', kind: 'shell' };
      if (toolId === 'agent') return { file: '/bin/sh', args: ['-c', prompt], name: 'Agent', kind: 'agent' };
      throw new Error(`Unknown tool: ${toolId}`);
    },
  };
  const hintLaunch = vi.fn();
  const terminals = createTerminals({
    push,
    agents,
    hintLaunch,
    // Stands for what is remembered of an earlier session: "hers" ran with the account "second"
    // and for the task "t7".
    startOf: (_, session) => (session === 'hers' ? { account: 'second', taskUniqId: 't7' } : {}),
    settings: { get: () => toolset },
    bridgeInfo: () => bridge ?? undefined,
    claudeSettings: () => null,
  });
  onTestFinished(terminals.killAllTerminals);
  const ended = (id: number) => vi.waitUntil(() => exits.get(id), 30_000);
  // This searches everything printed so far, including the terminal's echo of typed commands. A
  // pattern must therefore match the result but not the command itself.
  const printed = (id: number, pattern: RegExp) => vi.waitUntil(() => pattern.exec(output.get(id) ?? ''), 30_000);
  const start = (prompt: string, more: Partial<TerminalRequest> = {}) =>
    terminals.createTerminal({ toolId: 'agent', prompt, ...more });
  const runToEnd = async (prompt: string, more?: Partial<TerminalRequest>) => ended((await start(prompt, more)).id);
  return { ...terminals, home, output, exits, hintLaunch, ended, printed, start, runToEnd };
}

/** Whether a process is running. A zombie is not. */
const runs = (pid: number) => /^\s*[^Z\s]/.test(spawnSync('ps', ['-o', 'stat=', '-p', String(pid)]).stdout.toString());

test('an invalid size or folder is replaced', async () => {
  const { runToEnd, home } = setUp();
  const [folder, file] = [newFolder(), join(home, 'file')];
  writeFileSync(file, '');
  // `stty size` prints the rows first. So 80.7 columns and 900 rows give "500 80", while a size
  // that is negative or no number falls back to 32 rows or 120 columns. A relative path and a path
  // to a file both lead to the home folder.
  const cases: [object, string][] = [
    [{ cols: 80.7, rows: 900, cwd: folder }, `500 80 ${folder}`],
    [{ cols: 5000, rows: -5, cwd: 'src' }, `32 1000 ${home}`],
    [{ cols: '0', rows: 'many', cwd: file }, `32 120 ${home}`],
  ];
  for (const [request, told] of cases) expect((await runToEnd('echo $(stty size) $PWD', request)).text.trim()).toBe(told);
});

test('a terminal gets the bridge, its task and its account, and an agent does not start without its tools', async () => {
  const variables = 'echo "$QUORVEL_API_TOKEN|$QUORVEL_TASK_ID|$QUORVEL_TASK_UNIQ_ID|$ACCOUNT"';
  const off = setUp({ toolset: 'off' });
  // The inherited QUORVEL_TASK_ID must be gone as well, so all four values are empty.
  expect((await off.runToEnd(variables)).text.trim()).toBe('|||');
  const forTask = { taskId: 4, taskUniqId: 't4', spinoffRef: 's1', account: 'work' };
  // The setting is still "off", but the token is there: for this request `toolsetFor` must choose
  // something else, because `prepareStart` asks for the bridge only then.
  expect((await off.runToEnd(variables, forTask)).text.trim()).toBe('secret|4|t4|work for agent');
  expect(off.hintLaunch.mock.lastCall).toEqual(['agent', off.home, 't4', 's1', expect.any(Number), undefined]);
  // The request names neither account nor task, so both come from `startOf`. That gives no
  // `taskId`, hence the empty second value.
  const resumed = await off.runToEnd(variables, { resume: { id: 'hers', fork: false } });
  expect(resumed.text.trim()).toBe('secret||t7|second for agent');
  expect(off.hintLaunch.mock.lastCall).toEqual(['agent', off.home, 't7', undefined, expect.any(Number), 'hers']);

  const down = setUp({ bridge: null });
  await expect(down.start('true')).rejects.toThrow('The Quorvel bridge is not running yet');
  // The tool is resolved before the bridge is checked, so an unknown tool is reported as such even
  // while the bridge is down.
  await expect(down.start('true', { toolId: 'other' })).rejects.toThrow('Unknown tool: other');
  // `toolIdFor` has to turn this id into the installed "shell", since `resolveLaunch` above would
  // reject it. A shell may start without a bridge, but then it gets no task variables either,
  // although the request names a task.
  const shell = await down.createTerminal({ ...forTask, toolId: 'powershell' });
  down.writeTerminal(shell.id, `${variables}\n`);
  await down.printed(shell.id, /\|\|\|work for null/);
});

test('an agent gets what the start files of a shell export, and a shell reads them itself', async () => {
  const { runToEnd, createTerminal, writeTerminal, printed } = setUp();
  expect((await runToEnd('echo $START_FILES_READ')).text.trim()).toBe('yes');
  const { id } = await createTerminal({ toolId: 'shell' });
  writeTerminal(id, 'echo "read: $START_FILES_READ."\n');
  // The echoed command has a dollar sign after "read: ", so this matches only the printed line
  // with an empty variable.
  await printed(id, /read: \./);
});

test('short programs lose none of their output, and an end by signal is no success', async () => {
  const { runToEnd } = setUp();
  const all = await Promise.all(Array.from({ length: 20 }, () => runToEnd('seq 5000; exit 3')));
  // The terminal turns each "\n" into "\r\n", so the last line is exactly six characters long.
  expect(all.map(({ exitCode, text }) => [exitCode, text.slice(-6)])).toEqual(all.map(() => [3, '5000\r\n']));
  // 137 is 128 plus 9, the number of SIGKILL.
  expect((await runToEnd('kill -9 $$')).exitCode).toBe(137);
});

test('a busy app also reads the last output, and a program left in the background does not delay the end', async () => {
  const { runToEnd } = setUp();
  // Blocks the event loop for 250 ms at a time, so the last output and the exit can both be
  // pending when it runs again.
  const keepBusy = setInterval(() => {
    for (const end = performance.now() + 250; performance.now() < end;);
  });
  const { text } = await runToEnd('seq 5000').finally(() => clearInterval(keepBusy));
  expect(text.slice(-6)).toBe('5000\r\n');
  // Both background programs ignore the hangup and go on writing to the terminal, one without a
  // break and one about every 20 ms. The end must be reported when the main program exits, not
  // when the terminal falls silent.
  for (const background of ['exec yes', 'while sleep 0.02 && echo; do :; done'])
    expect((await runToEnd(`(trap "" HUP; ${background}) & sleep 0.1; exit 4`)).exitCode).toBe(4);
});

test('a page that falls behind slows the output down, and still gets all of it before the exit', async () => {
  const { start, output, exits, ended, acknowledgeOutput, runToEnd } = setUp({ lagging: true });
  const { id } = await start('seq 300000');
  // The whole output is about 2.3 million characters, so it is far from complete when the unparsed
  // text reaches the limit of 256 * 1024.
  await vi.waitUntil(() => (output.get(id) ?? '').length >= 256 * 1024, 30_000);
  await runToEnd('seq 1000'); // in this time, the output would have ended if nothing held it back
  expect(exits.has(id)).toBe(false);
  // The limit is checked before a push, so the last push may exceed it. The bound leaves room for
  // that.
  expect(output.get(id)!.length).toBeLessThan(512 * 1024);
  // Acknowledging more than was sent does no harm, because the count of unparsed characters stops
  // at 0.
  const catchingUp = setInterval(() => acknowledgeOutput(id, 100_000), 20);
  const { text } = await ended(id).finally(() => clearInterval(catchingUp));
  // Comparing to a boolean keeps two huge strings out of the message if this fails.
  expect(text === Array.from({ length: 300_000 }, (_, i) => `${i + 1}\r\n`).join('')).toBe(true);
});

test('agents, and shells with a job in the foreground, are busy; a kill ends that job, but not a detached one', async () => {
  const terminals = setUp();
  const { createTerminal, writeTerminal, printed, busyTerminals, exits } = terminals;
  const { id } = await createTerminal({ toolId: 'shell' });
  const agent = await terminals.start('sleep 1000');
  writeTerminal(id, `sh -c 'trap "" HUP; echo detached=$$; exec sleep 1000' &\n`);
  // The "\r" makes sure that the whole number has arrived, and the echoed command has "$$" in
  // place of digits.
  const detached = Number((await printed(id, /detached=(\d+)\r/))[1]);
  // This job is meant to survive the end of its terminal, so the test must end it itself.
  onTestFinished(() => void sendSignal(detached, 'SIGKILL'));
  // The shell has a job, but in the background, so it does not count as busy.
  expect(await busyTerminals()).toEqual([{ id: agent.id, name: 'Agent' }]);

  writeTerminal(id, `sh -c 'trap "" HUP; echo front=$$; exec sleep 1000'\n`);
  const front = Number((await printed(id, /front=(\d+)\r/))[1]);
  expect((await busyTerminals()).map(({ name }) => name)).toEqual(['Bash', 'Agent']);
  terminals.killTerminal(agent.id);
  // 129 is 128 plus 1, the number of SIGHUP.
  expect((await terminals.ended(agent.id)).exitCode).toBe(129);

  // Not awaited, so that the kill below arrives during the start. The `catch` is attached at once,
  // or the rejection could go unhandled.
  const late = terminals.start('sleep 1000').catch((e: Error) => e.message);
  const killed = terminals.killAllTerminals();
  expect(await busyTerminals()).toEqual([]);
  await killed;
  // Both jobs ignore the hangup, so the one in front must have been ended by something stronger.
  // Polling allows for the time until it is gone.
  await expect.poll(() => [runs(front), runs(detached)]).toEqual([false, true]);
  expect(await late).toBe('The terminal was closed while it started.');
  expect(exits.has(id), 'its pane would close').toBe(false);
});

test('a program can report that it waits for the user, even if the report arrives in two pieces', async () => {
  const { start, writeTerminal, printed, waitsForUser } = setUp();
  // The pause splits the escape sequence inside the word "state". The plain word is printed after
  // the report, so a test can wait for it, and `read` then holds the program until a line is
  // typed.
  const report = (state: string) =>
    String.raw`printf '\033]7501;sta'; sleep 0.1; printf 'te=${state}:app=codex\033\\'; echo ${state}; read _`;
  const { id, pid } = await start(`${report('blocked')}; ${report('working')}`);
  await printed(id, /blocked\r/);
  // A pid without a report of its own must not count as waiting.
  expect([waitsForUser(pid), waitsForUser(pid + 1)]).toEqual([true, false]);
  writeTerminal(id, '\n');
  await printed(id, /working\r/);
  expect(waitsForUser(pid)).toBe(false);
});

test('programs are compared by their plain names', () => {
  // `undefined` takes the default parameter and gives an empty name, which `isBusy` does not treat
  // as a program in front.
  expect(['/bin/bash', '-zsh', String.raw`C:\bin\pwsh.EXE`, undefined].map(programName)).toEqual(['bash', 'zsh', 'pwsh', '']);
});
