// Downloads updates of a packaged build, and replaces the build by them. A build is one file, whose path is in APPIMAGE.
import { createHash } from 'node:crypto';
import { constants, createReadStream, createWriteStream, readFileSync, statSync } from 'node:fs';
import { access, chmod, copyFile, mkdir, open, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { reasonOf } from '../servers/api-bridge.js';
import { USER_AGENT_TOKEN } from '../servers/cookie-stores.js';
import { FEED_CONFIG_FILE, readFeed, readFeedConfig, type Release } from './feed.js';

/** These fail with a sentence for the user, or with an error of the file system. */
export interface UpdateSource {
  newest(): Promise<Release>;
  /** Reports the percentage now and then. A build is kept only if it is exactly the one from the feed. */
  download(release: Release, onProgress: (percent: number) => void): Promise<void>;
  /** Replaces the running build by the downloaded one, for the next start. */
  install(): Promise<void>;
}

const FEED_TIMEOUT_MS = 30_000;
const FEED_MAX_BYTES = 1024 * 1024;

async function feedBody({ body }: Response): Promise<string> {
  let bytes = Buffer.alloc(0);
  for await (const part of (body ?? []) as AsyncIterable<Uint8Array>) {
    bytes = Buffer.concat([bytes, part]);
    if (bytes.length > FEED_MAX_BYTES) throw new Error('The update feed is not readable.');
  }
  return bytes.toString();
}

/** Null if this build cannot update itself. */
export function findUpdateSource(options: {
  /** The folder with the app's own files. */
  resources: string;
  appImage: string | undefined;
  /** The folder for the download. Everything else in it is removed. */
  folder: string;
  version: string;
}): UpdateSource | null {
  const { appImage, folder } = options;
  if (!appImage) return null;
  let config: ReturnType<typeof readFeedConfig>;
  try {
    config = readFeedConfig(readFileSync(join(options.resources, FEED_CONFIG_FILE), 'utf8'));
  } catch (e) {
    if ((e as NodeJS.ErrnoException).code !== 'ENOENT') console.error('[updater] the update settings are not readable', e);
    return null;
  }
  const { feed, key } = config;
  const downloaded = join(folder, 'build');
  const identity = () => {
    const { ino, mtimeMs } = statSync(appImage);
    return `${ino} ${mtimeMs}`;
  };
  const atStart = identity();
  let ready: Release | null = null;

  async function ask(url: string, signal?: AbortSignal): Promise<Response> {
    const headers = { 'User-Agent': `${USER_AGENT_TOKEN}/${options.version}` };
    const response = await fetch(url, { headers, ...(signal && { signal }) }).catch(e => {
      throw new Error(`The update server cannot be reached: ${reasonOf(e)}.`, { cause: e });
    });
    if (!response.ok) throw new Error(`The update server answered with the status ${response.status}.`);
    return response;
  }

  async function checkWhole(file: string, { size, sha512 }: Release): Promise<void> {
    const hash = createHash('sha512');
    await pipeline(createReadStream(file), hash);
    if (statSync(file).size !== size || hash.digest('base64') !== sha512)
      throw new Error('The downloaded update is damaged and was not installed.');
  }

  return {
    newest: async () => readFeed(await feedBody(await ask(feed, AbortSignal.timeout(FEED_TIMEOUT_MS))), key),

    async download(release, onProgress) {
      ready = null;
      await access(dirname(appImage), constants.W_OK).catch(() => {
        throw new Error(`Quorvel cannot be updated, because you may not change the folder ${dirname(appImage)}.`);
      });
      await rm(folder, { recursive: true, force: true });
      await mkdir(folder, { recursive: true, mode: 0o700 });
      const { body, headers } = await ask(new URL(release.file, feed).href);
      const length = headers.get('content-length');
      const isWhole = length === null || headers.has('content-encoding') || Number(length) === release.size;
      if (!isWhole) {
        await body?.cancel(); // or every copy of the app would download it again each hour
        throw new Error('The update on the server has the wrong size and was not downloaded.');
      }
      let received = 0;
      async function* counted(parts: AsyncIterable<Uint8Array>) {
        for await (const part of parts) {
          received += part.length;
          if (received > release.size) break; // not the promised file, and perhaps without an end
          onProgress((received / release.size) * 100);
          yield part;
        }
      }
      try {
        await pipeline(body!, counted, createWriteStream(downloaded));
      } catch (e) {
        throw new Error(`The update could not be downloaded: ${reasonOf(e)}.`, { cause: e });
      }
      await checkWhole(downloaded, release);
      ready = release;
    },

    async install() {
      if (!ready) throw new Error('No update is ready.');
      // Meanwhile another build has been put there, perhaps a newer one. It stays.
      if (identity() !== atStart) return console.warn(`[updater] ${appImage} is no longer the build that runs`);
      const beside = `${appImage}.${process.pid}.new`;
      try {
        await rm(beside, { force: true });
        await copyFile(downloaded, beside, constants.COPYFILE_FICLONE | constants.COPYFILE_EXCL);
        await checkWhole(beside, ready); // the download may be days old
        await chmod(beside, statSync(appImage).mode | 0o100);
        const file = await open(beside, 'r+');
        await file.sync();
        await file.close();
        await rename(beside, appImage);
      } catch (e) {
        await rm(beside, { force: true });
        throw e;
      }
      await rm(folder, { recursive: true, force: true });
    },
  };
}
