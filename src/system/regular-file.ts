// Reads a file that others may have replaced: reading a named pipe would never end, nor would some devices.
import { constants } from 'node:fs';
import { open } from 'node:fs/promises';
import { buffer } from 'node:stream/consumers';

/** Does not follow a link that was put in the file's place since it was checked, and does not wait for a named pipe. */
const OPEN_FLAGS = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;

export type RegularFile = { bytes: Buffer; problem?: undefined } | { problem: 'no regular file' | 'too large' };

/** The path must not end in a link. Fails as `open` does. */
export async function readRegularFile(path: string, maxBytes: number): Promise<RegularFile> {
  const file = await open(path, OPEN_FLAGS);
  try {
    const found = await file.stat();
    if (!found.isFile()) return { problem: 'no regular file' };
    if (found.size > maxBytes) return { problem: 'too large' };
    const bytes = await buffer(file.createReadStream({ end: maxBytes, autoClose: false })); // one byte more, to notice that it has grown
    return bytes.length > maxBytes ? { problem: 'too large' } : { bytes };
  } finally {
    await file.close();
  }
}
