// Important files are written under another name and then moved into place, so that a crash or a full disk leaves the old one
// whole.
import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';

/** Creates or replaces the file. Only the user can read it, unless `mode` allows more. */
export function writeWhole(path: string, data: string | Uint8Array, mode = 0o600): void {
  const beside = `${path}.${process.pid}.new`;
  try {
    rmSync(beside, { force: true }); // one that a killed process has left would keep its old mode
    const file = openSync(beside, 'wx', mode);
    try {
      const bytes = Buffer.from(data);
      for (let at = 0; at < bytes.length;) at += writeSync(file, bytes, at);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    renameSync(beside, path);
  } catch (e) {
    rmSync(beside, { force: true });
    throw e;
  }
}

/** Removes what killed processes have left in a folder to which only this process writes. */
export async function removeHalfWritten(folder: string): Promise<void> {
  for (const name of await readdir(folder).catch(() => []))
    if (/\.\d+\.new$/.test(name)) await rm(join(folder, name), { force: true }).catch(() => {});
}
