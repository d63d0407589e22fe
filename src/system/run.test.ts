import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { newFolder } from '../../dev/test-folder.js';
import { launch, run, type CommandResult, type RunOptions } from './run.js';

/** This loop ends only when nobody reads its error output any more. */
const HOLD_OUTPUT = 'while echo >&2; do sleep 1; done';

test.each<[what: string, program: string, args: string[], options: RunOptions, result: Partial<CommandResult>]>([
  [
    'reads and fails',
    'sh',
    ['-c', 'cat; echo no >&2; exit 3'],
    { input: 'in' },
    { ok: false, code: 3, stdout: 'in', stderr: 'no\n' },
  ],
  ['fails without a word', 'sh', ['-c', 'exit 2'], {}, { ok: false, code: 2, stderr: 'sh ended with 2' }],
  ['fails and says why on its standard output', 'sh', ['-c', 'echo no; exit 1'], {}, { ok: false, stdout: 'no\n', stderr: 'no' }],
  ['does not read', 'true', [], { input: 'x'.repeat(1_000_000) }, { ok: true, code: 0 }],
  ['is not there', 'no-such-program', [], {}, { stopped: 'missing', stderr: 'The program "no-such-program" was not found' }],
  ['has no folder', 'true', [], { cwd: '/no/such' }, { stopped: 'missing', stderr: 'There is no folder /no/such' }],
  ['gets an impossible argument', 'true', ['a\0b'], {}, { ok: false, stopped: 'missing' }],
  [
    'prints too much',
    'yes',
    [],
    { outputLimit: 2 ** 20 },
    { stopped: 'output', stdout: 'y\n'.repeat(2 ** 19), stderr: 'yes printed more than 1 MB' },
  ],
  [
    'takes too long',
    'sleep',
    ['60'],
    { timeLimit: 50 },
    { code: null, stopped: 'time', stderr: 'sleep took longer than 0.05 seconds' },
  ],
  [
    'leaves something running',
    'sh',
    ['-c', `echo out; ${HOLD_OUTPUT} &`],
    { timeLimit: 4000 },
    { stopped: 'time', stdout: 'out\n' },
  ],
])('a program that %s', async (_, program, args, options, result) => {
  expect(await run(program, args, options)).toMatchObject(result);
});

test('when a program is stopped, so are the programs that it has started, even if they ignore the first signal', async () => {
  const asked = new AbortController();
  const cwd = newFolder();
  const started = run('sh', ['-c', `(trap '' TERM; echo $$ > group; exec sleep 60) & wait`], {
    cwd,
    signal: asked.signal,
    withChildren: true,
  });
  const file = join(cwd, 'group');
  const group = await vi.waitUntil(() => existsSync(file) && readFileSync(file, 'utf8').trim(), 30_000);
  asked.abort();
  expect((await started).stopped).toBe('asked');
  await expect.poll(() => execFileSync('ps', ['-A', '-o', 'pgid=']).toString().split(/\s+/)).not.toContain(group);
});

test('a program that cannot be started gives false, not an error', async () => {
  expect([await launch('no-such-program', []), await launch('true', ['a\0b']), await launch('true', [])]).toEqual([
    false,
    false,
    true,
  ]);
});
