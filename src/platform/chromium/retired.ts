// What pages have stored in a partition goes with the next start: the browser can only forget it, not remove it.
import { createHash } from 'node:crypto';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writeWhole } from '../../system/write-file.js';

const RETIRED = '.retired';

/** The browser names a partition's folder so. */
const folderOf = (store: string) =>
  createHash('sha256').update(store.replace('persist:', '')).digest('hex').slice(0, 12).toUpperCase();

/** `folder` is where the app keeps its cookie stores. */
export const retireStore = (folder: string, store: string) => writeWhole(join(folder, folderOf(store) + RETIRED), '');

/** Only while the browser is not running. */
export async function removeRetired(folder: string, profile: string): Promise<void> {
  const retired = (await readdir(folder).catch(() => [])).filter(name => name.endsWith(RETIRED));
  if (retired.length === 0) return;
  const apps = join(profile, 'Default/Storage/ext');
  for (const app of await readdir(apps).catch(() => []))
    for (const name of retired) await rm(join(apps, app, name.slice(0, -RETIRED.length)), { recursive: true, force: true });
  for (const name of retired) await rm(join(folder, name));
}
