/*
 * Checks the terminal command for each platform without opening a terminal: `commandOn` sets the
 * platform and the installed programs, and a real shell runs the Linux and macOS lines.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newFolder } from '../../../dev/test-folder.js';
import { run } from '../../system/run.js';
import { terminalCommand } from './user-terminal.js';

const commandOn = (platform: NodeJS.Platform, installed: string[], cwd: string, argv = ['codex', 'Do it']) =>
  terminalCommand(cwd, argv, platform, async program => installed.includes(program));

// `konsole` wins although `xterm` is listed first here, so the preference does not depend on this
// list. Without any match, `xterm` is the fallback.
test.each([
  [['xterm', 'konsole'], 'konsole', '-e'],
  [['xterm', 'gnome-terminal'], 'gnome-terminal', '--'],
  [[], 'xterm', '-e'],
])('Linux with %j opens %s', async (installed, file, flag) => {
  const line = `cd '/a' && 'codex' 'Do it'; exec "\${SHELL:-bash}"`;
  expect(await commandOn('linux', installed, '/a')).toEqual({ file, args: [flag, 'bash', '-lc', line] });
});

test('a shell does not interpret a folder or an argument', async () => {
  const odd = `it's $(echo x) "a" \\ ;`;
  const cwd = join(newFolder(), odd);
  mkdirSync(cwd);
  // The argument after the script of `sh -c` becomes `$0`, so the output shows both the folder and
  // the odd text as they arrived.
  const argv = ['sh', '-c', 'printf "%s|%s" "$PWD" "$0"', odd];
  const linux = (await commandOn('linux', [], cwd, argv)).args.at(-1)!;
  // AppleScript and JSON escape strings in the same way.
  const mac = JSON.parse(/do script (.*)\n/.exec((await commandOn('darwin', [], cwd, argv)).args[1]!)![1]!) as string;
  // With `true` as SHELL, the shell that would keep the window open exits at once.
  for (const line of [linux, mac])
    expect((await run('/bin/sh', ['-c', line], { wholeEnv: { SHELL: 'true' } })).stdout).toBe(`${cwd}|${odd}`);
});

test('Windows gets everything in quotes that its interpreter would act on', async () => {
  // `start` takes a first argument in quotes as the window's title, hence the empty one before the
  // folder.
  expect(await commandOn('win32', [], 'C:\\R&D')).toEqual({
    file: 'cmd.exe',
    args: ['/c', 'start', '""', '/D', '"C:\\R&D"', 'cmd', '/k', 'codex "Do it"'],
    verbatim: true,
  });
  // Windows Terminal splits its command line at a bare `;`, even within an argument.
  expect(await commandOn('win32', ['wt.exe'], 'C:\\a;b', ['claude', 'C:\\x;y'])).toEqual({
    file: 'wt.exe',
    args: ['-d', 'C:\\a\\;b', 'cmd', '/k', 'claude "C:\\x\\;y"'],
  });
  // Quotes cannot help here: `%PATH%` is expanded even inside them. Such arguments are refused
  // instead of changed.
  for (const argument of ['a"b', '%PATH%', 'a\nb'])
    await expect(commandOn('win32', [], 'C:\\a', [argument])).rejects.toThrow('cmd.exe cannot receive safely');
});
