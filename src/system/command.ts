// How to start a program from the search path. On Windows that may be a batch file, which the system cannot run directly.
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

export interface Command {
  file: string;
  args: string[];
  /** The arguments are quoted already: they are joined by spaces to the Windows command line. */
  verbatim?: true;
}

const BATCH_FILE = /\.(cmd|bat)$/i;
/** The last line of a shim by npm, pnpm or Yarn, with its target, relative to the shim, and then all arguments. */
const SHIM_TARGET = /"%(?:dp0%|~dp0)\\?([^"%]+)"\s+%\*/;
const SPECIAL_TO_CMD = /[()[\]%!^"`<>&|;, *?]/g;

function shimTarget(shim: string): Command | null {
  let text: string;
  try {
    text = readFileSync(shim, 'utf8');
  } catch {
    return null;
  }
  const relative = SHIM_TARGET.exec(text)?.[1];
  const target = relative && join(dirname(shim), ...relative.split('\\'));
  if (!target || !existsSync(target)) return null;
  if (/\.exe$/i.test(target)) return { file: target, args: [] };
  if (!/\bnode(\.exe)?\b/i.test(text)) return null;
  const beside = join(dirname(shim), 'node.exe');
  return { file: existsSync(beside) ? beside : 'node.exe', args: [target] };
}

const escapeForCmd = (text: string) => text.replace(SPECIAL_TO_CMD, '^$&');

/** Escapes twice, since the interpreter reads the argument again when the batch file passes it on. A line break would end the command. */
function batchArgument(argument: string): string {
  const escaped = argument
    .replace(/[\r\n]+/g, ' ')
    .replace(/(\\*)"/g, '$1$1\\"')
    .replace(/\\+$/, '$&$&');
  return escapeForCmd(escapeForCmd(`"${escaped}"`));
}

/** Starts the target of a shim directly, so that arguments go through the command interpreter only if they have to. */
export function commandOf(program: string, args: readonly string[], platform = process.platform): Command {
  if (platform !== 'win32' || !BATCH_FILE.test(program)) return { file: program, args: [...args] };
  const target = shimTarget(program);
  if (target) return { file: target.file, args: [...target.args, ...args] };
  const line = [escapeForCmd(program), ...args.map(batchArgument)].join(' ');
  return { file: 'cmd.exe', args: ['/d', '/s', '/c', `"${line}"`], verbatim: true };
}
