// Removes what pages have stored in a cleared partition. The browser has no command for that, so it happens while it is closed.
import { createHash } from 'node:crypto';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writeWhole } from '../../system/write-file.js';

const RETIRED = '.retired';

/** The name that the browser gives a partition's folder. */
const folderOf = (store: string) =>
  createHash('sha256').update(store.replace('persist:', '')).digest('hex').slice(0, 12).toUpperCase();

/** Marks the store for removal. `folder` is where the app keeps its cookie stores. */
export const retireStore = (folder: string, store: string) => writeWhole(join(folder, folderOf(store) + RETIRED), '');

const PARTITION_FOLDER = /^[0-9A-F]{12}$/;

/** Partitions lie at different depths, since the browser's name for an app can contain slashes. */
async function removeBelow(folder: string, names: string[]): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name);
    if (names.includes(entry.name)) await rm(path, { recursive: true, force: true, maxRetries: 5 });
    else if (entry.isDirectory() && !PARTITION_FOLDER.test(entry.name)) await removeBelow(path, names);
  }
}

/** Call this only while the browser is not running. What cannot be removed keeps its marker, and is tried again the next time. */
export async function removeRetired(folder: string, profile: string): Promise<void> {
  const markers = (await readdir(folder).catch(() => [])).filter(name => name.endsWith(RETIRED));
  if (markers.length === 0) return;
  try {
    await removeBelow(
      join(profile, 'Default/Storage/ext'),
      markers.map(name => name.slice(0, -RETIRED.length)),
    );
    for (const name of markers) await rm(join(folder, name));
  } catch (e) {
    console.warn('[session] could not remove what pages have stored', e);
  }
}
