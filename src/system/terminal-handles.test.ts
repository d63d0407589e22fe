import { closeSync, openSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { newFolder } from '../../dev/test-folder.js';
import { spawnTree } from './process-tree.js';
import { loadPseudoTerminals } from './pseudo-terminal.js';
import { launch, run } from './run.js';

const LIST = 'ls -l /proc/self/fd';
const place = { cwd: '/', env: { PATH: '/usr/bin:/bin' } };
const spawnTerminal = await loadPseudoTerminals();
const shellTerminal = (...args: string[]) => spawnTerminal({ file: '/bin/sh', args, cols: 200, rows: 50, ...place });

/** Each way to start a program. The program then lists its open descriptors. */
const STARTS: Record<string, () => Promise<string>> = {
  run: async () => (await run('/bin/sh', ['-c', LIST])).stdout,
  spawnTree: () => text(spawnTree('/bin/sh', ['-c', LIST], place).stdout),
  async launch() {
    const cwd = newFolder();
    await launch('/bin/sh', ['-c', `${LIST} > list`], { cwd, watched: 45_000 });
    return readFileSync(join(cwd, 'list'), 'utf8');
  },
  terminal: () =>
    new Promise(resolve => {
      let output = '';
      const terminal = shellTerminal('-c', LIST);
      terminal.onData(part => void (output += part));
      terminal.onExit(() => resolve(output));
    }),
};

test.runIf(process.platform === 'linux').each(Object.keys(STARTS))('%s: the program inherits no other terminal', async name => {
  // In the app, closed sockets and files leave unused numbers below a terminal's handle.
  const closedSince = Array.from({ length: 30 }, () => openSync('/dev/null', 'r'));
  const other = shellTerminal();
  onTestFinished(() => other.kill());
  for (const descriptor of closedSince) closeSync(descriptor);

  const list = await STARTS[name]!();
  expect(list).toContain('/proc/');
  expect(list).not.toContain('ptmx');
});
