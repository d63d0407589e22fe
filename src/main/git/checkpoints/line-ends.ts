// Git keeps text with other line ends than the file has, if its settings or a .gitattributes say so, and by the time of a revert
// these may say something else. So a checkpoint knows which files have CRLF, and a revert corrects what git has written.
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { joinWithZeros, runRaw, splitAtZeros } from '../run.js';
import type { IndexEnvironment } from '../temporary-index.js';
import { enterContents, type IndexedFile, type MeasuredFile } from './index-files.js';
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
async function recordBytes(top: string, index: IndexEnvironment, { path, mode }: IndexedFile): Promise<void> {
  const input = await readFile(join(top, path));
  const id = (await checkpointGit(top, ['hash-object', '-w', '--stdin'], { input })).trim();
  await enterContents(top, index, [{ mode, id, path }]);
}

export interface LineEnds {
  /** Files that have CRLF where git keeps LF. */
  crlf: string[];
  /** Files of which git keeps what the user's own filter has made of them. */
  filtered: string[];
}

/** Files with both kinds of line ends, or in another encoding, go into the index as they are. */
export async function recordLineEnds(top: string, index: IndexEnvironment, files: MeasuredFile[]): Promise<LineEnds> {
  const differing = files.filter(({ size, contentSize }) => size !== contentSize);
  const filtered = await filteredAmong(
    top,
    differing.map(({ path }) => path),
  );
  const crlf: string[] = [];
  for (const file of differing.filter(({ path }) => !filtered.has(path))) {
    if (differsInCrlf(await readFile(join(top, file.path)), file.contentSize)) crlf.push(file.path);
    else await recordBytes(top, index, file);
  }
  return { crlf, filtered: [...filtered] };
}

/** Gives files that git has just written the line ends that they had. */
export async function correctLineEnds(top: string, written: MeasuredFile[], { crlf, filtered }: LineEnds): Promise<void> {
  const [withCr, leftAlone] = [new Set(crlf), new Set(filtered)];
  for (const { path, id, size, contentSize } of written.filter(file => !leftAlone.has(file.path))) {
    const file = join(top, path);
    const isRight = withCr.has(path) ? differsInCrlf(await readFile(file), contentSize) : size === contentSize;
    if (isRight) continue;
    const { ok, bytes } = await runRaw('git', top, ['cat-file', 'blob', id]);
    if (ok) await writeFile(file, withCr.has(path) ? withCrlf(bytes) : bytes);
  }
}
