// Desktop entries of Linux, and how to make one the program that opens the links of a scheme.
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { realPath } from './real-path.js';
import { run } from './run.js';
import { writeWhole } from './write-file.js';

/** Quotes an argument only where the rules for desktop entries require it: xdg-open cannot start a program with a quoted name. */
export function quoteExecArg(arg: string): string {
  const plain = arg.replaceAll('%', '%%');
  return /[\s"'\\<>~|&;$*?#()`]/.test(arg) ? `"${plain.replace(/["`$\\]/g, '\\$&')}"` : plain;
}

const ASSOCIATIONS = '[Added Associations]';

/** Adds an association to the user's list, as the first one of its type. */
export function withAssociation(list: string, type: string, entry: string): string {
  const lines = list.split('\n');
  const header = lines.indexOf(ASSOCIATIONS);
  if (header < 0) return `${list.trimEnd()}\n\n${ASSOCIATIONS}\n${type}=${entry};\n`.trimStart();
  const end = lines.findIndex((line, i) => i > header && line.startsWith('['));
  const at = lines.findIndex((line, i) => i > header && (end < 0 || i < end) && line.startsWith(`${type}=`));
  if (at < 0) lines.splice(header + 1, 0, `${type}=${entry};`);
  else {
    const entries = lines[at]!.slice(type.length + 1).split(';');
    if (!entries.includes(entry)) lines[at] = `${type}=${[entry, ...entries].join(';')}`;
  }
  return lines.join('\n');
}

export async function openLinksWith(entry: string, scheme: string): Promise<void> {
  const type = `x-scheme-handler/${scheme}`;
  const { ok, stderr } = await run('xdg-mime', ['default', entry, type], { timeLimit: 10_000 });
  if (!ok) throw new Error(stderr);
  // A browser may leave links to the desktop portal. That offers only programs that are associated with them, not the default
  // one, and would report "No Apps available". Entries that are written by hand are in no cache of associations.
  const config = process.env['XDG_CONFIG_HOME'] || join(homedir(), '.config');
  const file = realPath(join(config, 'mimeapps.list')); // if the file is a link into the user's dotfiles, it stays one
  const list = await readFile(file, 'utf8').catch((e: NodeJS.ErrnoException) => (e.code === 'ENOENT' ? '' : null));
  if (list === null) return; // a list that cannot be read must not be replaced
  const wanted = withAssociation(list, type, entry);
  if (wanted !== list) writeWhole(file, wanted, 0o644);
}
