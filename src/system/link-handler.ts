// Desktop entries of Linux, and how one becomes the program that links of a scheme open with.
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { realPath } from './real-path.js';
import { run } from './run.js';
import { writeWhole } from './write-file.js';

/** Quotes only where the desktop entry rules ask for them: xdg-open cannot start a program whose name is quoted. */
export function quoteExecArg(arg: string): string {
  const plain = arg.replaceAll('%', '%%');
  return /[\s"'\\<>~|&;$*?#()`]/.test(arg) ? `"${plain.replace(/["`$\\]/g, '\\$&')}"` : plain;
}

const ASSOCIATIONS = '[Added Associations]';

/** The list of the user's associations with one more, first in its line. */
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
  const { ok } = await run('xdg-mime', ['default', entry, type], { timeLimit: 10_000 });
  if (!ok) return;
  // A browser may leave its links to the desktop portal, which offers only programs that are associated with them, and
  // not the default one: the user would read "No Apps available". Entries written by hand are in no cache of associations.
  const config = process.env['XDG_CONFIG_HOME'] || join(homedir(), '.config');
  const file = realPath(join(config, 'mimeapps.list')); // a link into the user's dotfiles stays a link
  const list = await readFile(file, 'utf8').catch((e: NodeJS.ErrnoException) => (e.code === 'ENOENT' ? '' : null));
  if (list === null) return; // a list that cannot be read must not be replaced
  const wanted = withAssociation(list, type, entry);
  if (wanted !== list) writeWhole(file, wanted, 0o644);
}
