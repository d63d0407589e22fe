// Reads a file for an agent, and none outside the folders that its chat may see.
import { constants } from 'node:fs';
import { open, realpath } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { numberOf, textOf } from '../../../contract/values.js';
import { isInside } from '../../../system/inside.js';

const MAX_READ_BYTES = 2 * 1024 * 1024;
const TOO_LARGE = 'Only files up to 2 MB can be read.';
/** A link put in the file's place since the check is not followed, and a named pipe does not hold the call up. */
const OPEN_FLAGS = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;

async function readSmallFile(path: string): Promise<string> {
  const file = await open(path, OPEN_FLAGS);
  try {
    const found = await file.stat();
    if (!found.isFile() || found.size > MAX_READ_BYTES) throw new Error(TOO_LARGE);
    const bytes = await buffer(file.createReadStream({ end: MAX_READ_BYTES, autoClose: false }));
    if (bytes.length > MAX_READ_BYTES) throw new Error(TOO_LARGE); // it has grown meanwhile
    return bytes.toString();
  } finally {
    await file.close();
  }
}

const positive = (value: unknown) => Math.max(0, Math.floor(numberOf(value) ?? 0));

/** `line` counts from 1, and `limit` is a number of lines. */
export async function readTextFile(
  { path, line, limit }: Record<string, unknown>,
  roots: string[],
): Promise<{ content: string }> {
  const asked = textOf(path);
  if (!isAbsolute(asked) || asked.includes('\0')) throw new Error('Give an absolute file path.');
  const file = await realpath(asked);
  const realRoots = await Promise.all(roots.map(root => realpath(root).catch(() => null)));
  if (!realRoots.some(root => root && isInside(file, root)))
    throw new Error('The Quorvel chat can only read files in the project folder.');
  const lines = (await readSmallFile(file)).split('\n').slice((positive(line) || 1) - 1);
  return { content: lines.slice(0, positive(limit) || undefined).join('\n') };
}
