// Reads a file of which others decide what it is: a named pipe would never end, and a device might not either.
import { constants } from 'node:fs';
import { open } from 'node:fs/promises';
import { buffer } from 'node:stream/consumers';

/** A link put in the file's place since it was checked is not followed, and a named pipe does not hold the call up. */
const OPEN_FLAGS = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;

export type RegularFile = { bytes: Buffer; problem?: undefined } | { problem: 'no regular file' | 'too large' };

/** The path must not end in a link. Fails as `open` does. */
export async function readRegularFile(path: string, maxBytes: number): Promise<RegularFile> {
  const file = await open(path, OPEN_FLAGS);
  try {
    const found = await file.stat();
    if (!found.isFile()) return { problem: 'no regular file' };
    if (found.size > maxBytes) return { problem: 'too large' };
    const bytes = await buffer(file.createReadStream({ end: maxBytes, autoClose: false })); // one byte more, for it may have grown
    return bytes.length > maxBytes ? { problem: 'too large' } : { bytes };
  } finally {
    await file.close();
  }
}
