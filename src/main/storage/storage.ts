// Shows how much of the disk the app and the machine use. It changes nothing.
import { stat, statfs } from 'node:fs/promises';
import { homedir } from 'node:os';
import type { FolderSize, StorageUsage, VolumeInfo } from '../../contract/storage.js';
import { isInside } from '../../system/inside.js';
import { remembered } from '../../system/remembered.js';
import type { Settings } from '../settings.js';
import { createStorageCleanup } from './cleanup.js';
import { dockerUsage } from './docker.js';
import { folderUsage } from './folders.js';

const CACHE_TTL_MS = 60_000;

async function volumeOf(path: string): Promise<VolumeInfo[]> {
  try {
    const { bsize, blocks, bfree, bavail } = await statfs(path);
    return [{ path, total: blocks * bsize, free: bfree * bsize, available: bavail * bsize }];
  } catch {
    return [];
  }
}

const deviceOf = (path: string) =>
  stat(path).then(
    found => found.dev,
    () => path,
  );

/** The disk of the home folder, and that of the data folder if it is a different one. */
async function systemVolumes(dataDir: string): Promise<VolumeInfo[]> {
  const [[home], [data]] = await Promise.all([volumeOf(homedir()), volumeOf(dataDir)]);
  const [homeDevice, dataDevice] = await Promise.all([deviceOf(homedir()), deviceOf(dataDir)]);
  // Parts of one disk may count as different devices, and on a busy disk the free space changes between the two calls.
  const same = home && data && home.total === data.total && (home.free === data.free || homeDevice === dataDevice);
  return [home, same ? undefined : data].filter(volume => volume !== undefined);
}

async function folderSize(path: string): Promise<FolderSize> {
  const { bytes, partial } = await folderUsage(path);
  return { path, bytes, partial };
}

export type Storage = ReturnType<typeof createStorage>;

export function createStorage(options: {
  settings: Settings;
  dataDir: string;
  logDir: string;
  /** The folder in which the app is installed. */
  installDir: string;
  now?: () => number;
}) {
  const { dataDir, logDir, now = Date.now } = options;

  async function scan(): Promise<StorageUsage> {
    const [userData, install, logs, system, docker] = await Promise.all([
      folderUsage(dataDir),
      folderSize(options.installDir),
      isInside(logDir, dataDir) ? null : folderSize(logDir),
      systemVolumes(dataDir),
      dockerUsage(),
    ]);
    const partial = userData.partial || install.partial || Boolean(logs?.partial);
    return { scannedAt: now(), app: { userData, install, logs, partial }, system, docker };
  }
  const lastScan = remembered(CACHE_TTL_MS, scan, now);

  return {
    ...createStorageCleanup(options),

    /** Returns the last result if it is recent, unless `force` is set. */
    async storageUsage(force = false): Promise<StorageUsage> {
      if (force) lastScan.forget();
      return lastScan();
    },
  };
}
