// Opens the user's own terminal program with a command. Both continue to run when the app ends.
import { dirname, isAbsolute, resolve, win32 } from 'node:path';
import type { Command } from '../../system/command.js';
import { isFolder } from '../../system/is-folder.js';
import { launch } from '../../system/run.js';
import { childEnv } from '../agents/child-env.js';
import { resolveCommand } from '../agents/detection.js';

const LINUX_TERMINALS = ['x-terminal-emulator', 'gnome-terminal', 'konsole', 'xterm'];

const quotePosix = (argument: string): string => `'${argument.replaceAll("'", "'\\''")}'`;

/** In quotes, the command interpreter ignores characters such as `&`, `|` and `^`, but not those that are refused here. */
function quoteWindows(argument: string): string {
  if (argument.includes('"')) throw new Error('A launch argument contains a double quote, which cmd.exe cannot receive safely.');
  if (/[%\r\n]/.test(argument))
    throw new Error('A launch argument contains a percent sign or a line break, which cmd.exe cannot receive safely.');
  return /^[\w.:\\/=-]+$/.test(argument) ? argument : `"${argument}"`;
}

/**
 * A login shell sets a new search path. So for a program that is given by its path, the program's folder is added: with nvm, it
 * also contains the Node.js that runs the program.
 */
function posixLine([program = '', ...args]: readonly string[]): string {
  const folder = isAbsolute(program) ? `PATH=${quotePosix(dirname(program))}:"$PATH" ` : '';
  return folder + [program, ...args].map(quotePosix).join(' ');
}

/** The window stays open after the command has ended. `has` tells whether a program is installed. */
export async function terminalCommand(
  cwd: string,
  argv: string[],
  platform: NodeJS.Platform,
  has: (program: string) => Promise<boolean>,
): Promise<Command> {
  if (platform === 'win32') {
    // On Windows, all programs have the same search path, and `cmd` fails to read a quoted path before quoted arguments.
    const [program = '', ...args] = argv;
    const shell = ['cmd', '/k', [win32.basename(program), ...args].map(quoteWindows).join(' ')];
    // Windows Terminal takes a semicolon for the start of another command.
    if (await has('wt.exe')) return { file: 'wt.exe', args: ['-d', cwd, ...shell].map(arg => arg.replaceAll(';', '\\;')) };
    return { file: 'cmd.exe', args: ['/c', 'start', '""', '/D', quoteWindows(cwd), ...shell], verbatim: true };
  }
  const line = `cd ${quotePosix(cwd)} && ${posixLine(argv)}`;
  if (platform === 'darwin') {
    const literal = `"${line.replace(/["\\]/g, '\\$&')}"`;
    const script = `tell application "Terminal" to do script ${literal}\ntell application "Terminal" to activate`;
    return { file: 'osascript', args: ['-e', script] };
  }
  const installed = await Promise.all(LINUX_TERMINALS.map(has));
  const file = LINUX_TERMINALS.find((_, i) => installed[i]) ?? 'xterm';
  return { file, args: [file === 'gnome-terminal' ? '--' : '-e', 'bash', '-lc', `${line}; exec "\${SHELL:-bash}"`] };
}

export async function openTerminal(folder: string, argv: string[], env: NodeJS.ProcessEnv): Promise<void> {
  const cwd = resolve(folder);
  if (!isFolder(cwd)) throw new Error(`Folder not found: ${cwd}`);
  const has = async (program: string) => (await resolveCommand(program, env)) !== null;
  const { file, args, verbatim = false } = await terminalCommand(cwd, argv, process.platform, has);
  const started = await launch(file, args, { cwd, wholeEnv: childEnv({}, env), showWindow: true, verbatim });
  if (!started) throw new Error(`The program "${file}" could not be started.`);
}
