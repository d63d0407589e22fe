// Reads a file for an agent, but only in the folders that its chat may see.
import { realpath } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { numberOf, textOf } from '../../../contract/values.js';
import { isInside } from '../../../system/inside.js';
import { readRegularFile } from '../../../system/regular-file.js';

const MAX_READ_BYTES = 2 * 1024 * 1024;
const REFUSAL = 'Only files up to 2 MB can be read.';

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
  const found = await readRegularFile(file, MAX_READ_BYTES);
  if (found.problem !== undefined) throw new Error(REFUSAL);
  const lines = found.bytes
    .toString()
    .split('\n')
    .slice((positive(line) || 1) - 1);
  return { content: lines.slice(0, positive(limit) || undefined).join('\n') };
}
