// Prepares the folder of the browser's profile for a start.
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { cp, mkdir, readlink, rename, rm, statfs, symlink, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { snapOf } from './find.js';
import { sendSignal } from '../../system/process-groups.js';
import { run } from '../../system/run.js';

const ROOM_TO_START_MB = 10;
const PS_TIMEOUT_MS = 2000;

export const diskFull = (folder: string) =>
  `The disk that holds ${folder} is full. Free at least ${ROOM_TO_START_MB} MB and start Quorvel again.`;

/** On a full disk, the browser cannot open its list of apps, and never responds. */
async function requireRoom(folder: string): Promise<void> {
  const disk = await statfs(folder).catch(() => null);
  // Some network file systems report no size at all.
  if (disk?.blocks && disk.bavail * disk.bsize < ROOM_TO_START_MB * 2 ** 20) throw new Error(diskFull(folder));
}

async function moveFolder(from: string, to: string): Promise<void> {
  await rm(to, { recursive: true, force: true }); // remove what an earlier try has copied
  await rename(from, to).catch(async () => {
    await cp(from, to, { recursive: true, verbatimSymlinks: true }); // it is on another disk
    await rm(from, { recursive: true });
  });
}

/**
 * A browser that is installed as a snap can write only to a folder of its own, to no other hidden folder of the user. The profile
 * moves there for good, even if another browser is installed later: a link in its old place leads to it.
 */
async function findPlace(dataDir: string, program: string): Promise<string> {
  const usual = join(dataDir, 'browser');
  const placed = await readlink(usual).catch(() => null);
  if (placed) {
    const place = resolve(dataDir, placed);
    const inOwnHome = place.replace(/^.*(?=\/snap\/[^/]+\/common\/quorvel\/\w+$)/, homedir());
    if (inOwnHome === place || (existsSync(place) && !existsSync(inOwnHome))) return place;
    // The home folder has moved, and the link still names the old one.
    await mkdir(dirname(inOwnHome), { recursive: true, mode: 0o700 });
    await rm(usual);
    await symlink(inOwnHome, usual);
    return inOwnHome;
  }
  const snap = snapOf(program);
  if (!snap) return usual;
  const name = createHash('sha256').update(dataDir).digest('hex').slice(0, 16);
  const inSnap = join(homedir(), 'snap', snap, 'common/quorvel', name);
  await mkdir(dirname(inSnap), { recursive: true, mode: 0o700 });
  if (existsSync(usual)) await moveFolder(usual, inSnap);
  await symlink(inSnap, usual);
  return inSnap;
}

/**
 * This is the only instance of the app, so a browser that still uses our profile was left behind by a crash. The lock has to go
 * as well, since the browser asks the user about a lock from another host name.
 */
async function endLeftover(profile: string): Promise<void> {
  const lock = join(profile, 'SingletonLock'); // a link to "host-pid"; Windows has none
  const pid = (await readlink(lock).catch(() => '')).split('-').at(-1);
  const running = pid ? (await run('ps', ['-ww', '-o', 'args=', '-p', pid], { timeLimit: PS_TIMEOUT_MS })).stdout : '';
  if (running.includes(`--user-data-dir=${profile}`)) sendSignal(Number(pid), 'SIGKILL');
  await rm(lock, { force: true });
}

/**
 * On Linux, the browser's spell checker downloads a dictionary at the first typed word, and no switch stops that. So new profiles
 * start without a dictionary. The right-click menu takes its suggestions from hunspell.
 */
async function withoutDictionaryDownload(profile: string): Promise<void> {
  const file = join(profile, 'Default/Preferences');
  if (process.platform !== 'linux' || existsSync(file)) return;
  await mkdir(dirname(file), { recursive: true, mode: 0o700 });
  const preferences = { browser: { enable_spellchecking: false }, spellcheck: { dictionary: '', dictionaries: [] } };
  await writeFile(file, JSON.stringify(preferences));
}

/** Returns the folder of the profile, in which the browser may write. */
export async function prepareProfile(dataDir: string, program: string): Promise<string> {
  await requireRoom(dataDir);
  const profile = await findPlace(dataDir, program);
  await Promise.all([endLeftover(profile), withoutDictionaryDownload(profile)]);
  return profile;
}
