// Opens the user's own terminal program with a command in it. Both outlive the app.
import { resolve } from 'node:path';
import type { Command } from '../../system/command.js';
import { isFolder } from '../../system/is-folder.js';
import { launch } from '../../system/run.js';
import { childEnv } from '../agents/child-env.js';
import { resolveCommand } from '../agents/detection.js';

const LINUX_TERMINALS = ['x-terminal-emulator', 'gnome-terminal', 'konsole', 'xterm'];

const quotePosix = (argument: string): string => `'${argument.replaceAll("'", "'\\''")}'`;

/** Quotes keep `&`, `|`, `^` and their like from the command interpreter. Against what is refused here they do not help. */
function quoteWindows(argument: string): string {
  if (argument.includes('"')) throw new Error('A launch argument contains a double quote, which cmd.exe cannot receive safely.');
  if (/[%\r\n]/.test(argument))
    throw new Error('A launch argument contains a percent sign or a line break, which cmd.exe cannot receive safely.');
  return /^[\w.:\\/=-]+$/.test(argument) ? argument : `"${argument}"`;
}

/** The window stays open when the command has ended. `has` tells whether a program is installed. */
export async function terminalCommand(
  cwd: string,
  argv: string[],
  platform: NodeJS.Platform,
  has: (program: string) => Promise<boolean>,
): Promise<Command> {
  if (platform === 'win32') {
    const shell = ['cmd', '/k', argv.map(quoteWindows).join(' ')];
    // To Windows Terminal, a semicolon begins its next command.
    if (await has('wt.exe')) return { file: 'wt.exe', args: ['-d', cwd, ...shell].map(arg => arg.replaceAll(';', '\\;')) };
    return { file: 'cmd.exe', args: ['/c', 'start', '""', '/D', quoteWindows(cwd), ...shell], verbatim: true };
  }
  const line = `cd ${quotePosix(cwd)} && ${argv.map(quotePosix).join(' ')}`;
  if (platform === 'darwin') {
    const literal = `"${line.replace(/["\\]/g, '\\$&')}"`;
    const script = `tell application "Terminal" to do script ${literal}\ntell application "Terminal" to activate`;
    return { file: 'osascript', args: ['-e', script] };
  }
  const installed = await Promise.all(LINUX_TERMINALS.map(has));
  const file = LINUX_TERMINALS.find((_, i) => installed[i]) ?? 'xterm';
  return { file, args: [file === 'gnome-terminal' ? '--' : '-e', 'bash', '-lc', `${line}; exec "\${SHELL:-bash}"`] };
}

/** Asks a login shell, for that is what will run the command. */
export const onPath = async (program: string, env: NodeJS.ProcessEnv): Promise<boolean> =>
  (await resolveCommand(program, env)) !== null;

export async function openTerminal(folder: string, argv: string[], env: NodeJS.ProcessEnv): Promise<void> {
  const cwd = resolve(folder);
  if (!isFolder(cwd)) throw new Error(`Folder not found: ${cwd}`);
  const { file, args, verbatim = false } = await terminalCommand(cwd, argv, process.platform, name => onPath(name, env));
  const started = await launch(file, args, { cwd, wholeEnv: childEnv({}, env), showWindow: true, verbatim });
  if (!started) throw new Error(`The program "${file}" could not be started.`);
}
