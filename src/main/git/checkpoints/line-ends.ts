// Git keeps text with other line ends than the file has, if its settings or a .gitattributes say so, and by the time of a revert
// these may say something else. So a checkpoint knows which files have CRLF, and a revert corrects what git has written.
import { lstat, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { joinWithZeros, runRaw, splitAtZeros } from '../run.js';
import type { IndexEnvironment } from '../temporary-index.js';
import type { IndexedFile } from './index-files.js';
import { checkpointGit } from './run.js';

const LF = 0x0a;
const CR = 0x0d;

/** The number of lines if each ends with CRLF, else null. */
function crlfLines(content: Buffer): number | null {
  let lines = 0;
  for (let at = content.indexOf(LF); at !== -1; at = content.indexOf(LF, at + 1)) {
    if (content[at - 1] !== CR) return null;
    lines++;
  }
  return lines;
}

const withCrlf = (content: Buffer): Buffer => Buffer.from(content.toString('latin1').replaceAll('\n', '\r\n'), 'latin1');

/** Whether the file is what git keeps of it, with CRLF in place of LF. */
const differsInCrlf = (content: Buffer, size: number): boolean => crlfLines(content) === content.length - size;

/** From file to what was last seen of it, as on Windows nearly every file has CRLF and would be read for each checkpoint. */
const seen = new Map<string, { state: string; crlf: boolean }>();

async function hasCrlf(top: string, { path, id, contentSize }: IndexedFile): Promise<boolean> {
  const file = join(top, path);
  const { ino, size, mtimeMs, ctimeMs } = await lstat(file);
  const state = [id, ino, size, mtimeMs, ctimeMs].join(' ');
  const known = seen.get(file);
  if (known?.state === state) return known.crlf;
  const crlf = differsInCrlf(await readFile(file), contentSize);
  seen.set(file, { state, crlf });
  return crlf;
}

/** Those on which a program works that the user has set up, for instance to encrypt them. */
async function filteredAmong(top: string, paths: string[]): Promise<Set<string>> {
  if (paths.length === 0) return new Set();
  const fields = splitAtZeros(
    await checkpointGit(top, ['check-attr', '-z', '--stdin', 'filter'], { input: joinWithZeros(paths) }),
  );
  const filtered = new Set<string>();
  for (let at = 0; at + 2 < fields.length; at += 3) {
    if (!['unspecified', 'unset'].includes(fields[at + 2]!)) filtered.add(fields[at]!);
  }
  return filtered;
}

/** Puts the file's own bytes into the index. */
async function recordBytes(top: string, index: IndexEnvironment, { path, permissions }: IndexedFile): Promise<void> {
  const input = await readFile(join(top, path));
  const id = (await checkpointGit(top, ['hash-object', '-w', '--stdin'], { input })).trim();
  const mode = permissions & 0o100 ? '100755' : '100644';
  await checkpointGit(top, ['update-index', '-z', '--index-info'], { env: index, input: `${mode} ${id}\t${path}\0` });
}

export interface LineEnds {
  /** Files that have CRLF where git keeps LF. */
  crlf: string[];
  /** Files of which git keeps what the user's own filter has made of them. */
  filtered: string[];
}

/** Files with both kinds of line ends, or in another encoding, go into the index as they are. */
export async function recordLineEnds(top: string, index: IndexEnvironment, files: IndexedFile[]): Promise<LineEnds> {
  const differing = files.filter(({ size, contentSize }) => size !== contentSize);
  const filtered = await filteredAmong(
    top,
    differing.map(({ path }) => path),
  );
  const crlf: string[] = [];
  for (const file of differing.filter(({ path }) => !filtered.has(path))) {
    if (await hasCrlf(top, file)) crlf.push(file.path);
    else await recordBytes(top, index, file);
  }
  return { crlf, filtered: [...filtered] };
}

/** Gives files that git has just written the line ends that they had. */
export async function correctLineEnds(top: string, written: IndexedFile[], { crlf, filtered }: LineEnds): Promise<void> {
  const [withCr, leftAlone] = [new Set(crlf), new Set(filtered)];
  for (const { path, id, size, contentSize } of written.filter(file => !leftAlone.has(file.path))) {
    const file = join(top, path);
    const isRight = withCr.has(path) ? differsInCrlf(await readFile(file), contentSize) : size === contentSize;
    if (isRight) continue;
    const { ok, bytes } = await runRaw('git', top, ['cat-file', 'blob', id]);
    if (ok) await writeFile(file, withCr.has(path) ? withCrlf(bytes) : bytes);
  }
}
