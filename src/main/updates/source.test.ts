/*
 * Lets a real update source download from a small local HTTP server and replace a file that plays
 * the running build. Each test gets its own server, folder and source, and steers the server by
 * two variables: sent holds the bytes of the build, and namesSize tells whether their length is
 * announced. The source notes the identity of the build file when it is created, so beforeEach has
 * to write that file and the settings first.
 */
import { createHash, createPublicKey, generateKeyPairSync } from 'node:crypto';
import { chmodSync, readdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { newFolder } from '../../../dev/test-folder.js';
import { FEED_CONFIG_FILE, feedConfigText, feedText, THIS_SYSTEM } from './feed.js';
import { findUpdateSource, type UpdateSource } from './source.js';

const { privateKey } = generateKeyPairSync('ed25519');
const NEW = 'the new build';
/**
 * The file is relative to the feed at /a/feed.json, so it is fetched from /a/builds/new.
 */
const release = {
  version: '1.1.0',
  system: THIS_SYSTEM,
  file: 'builds/new',
  size: NEW.length,
  notes: '',
  sha512: createHash('sha512').update(NEW).digest('base64'),
};

let server: Server;
let sent: string;
let namesSize: boolean;
let folder: string;
let appImage: string;
let source: UpdateSource;

beforeEach(async () => {
  [sent, namesSize] = [NEW, true];
  server = createServer((request, response) => {
    if (request.url === '/a/feed.json') response.end(feedText(release, privateKey));
    else if (request.url === '/a/builds/new') {
      // Once the headers are out, Node can no longer add a content-length, so the source has to
      // judge by the bytes it receives.
      if (!namesSize) response.flushHeaders();
      response.end(sent);
    } else response.writeHead(404).end();
  });
  // Port 0 lets the system choose a free port, which is then read back for the feed's address.
  await new Promise<void>(r => server.listen(0, '127.0.0.1', r));
  folder = newFolder();
  appImage = join(folder, 'quorvel.run');
  writeFileSync(appImage, 'the old build');
  // An unusual mode, so that the first test can tell whether the rights were taken over from the
  // old build.
  chmodSync(appImage, 0o750);
  const feed = `http://127.0.0.1:${(server.address() as AddressInfo).port}/a/feed.json`;
  writeFileSync(join(folder, FEED_CONFIG_FILE), feedConfigText({ feed, key: createPublicKey(privateKey) }));
  source = findUpdateSource({ resources: folder, appImage, folder: join(folder, 'update'), version: '1.0.0' })!;
});
afterEach(() => void server.close());

const installed = () => readFileSync(appImage, 'utf8');

test('the new build replaces the old one, with the same rights, and leaves no other file', async () => {
  const percents: number[] = [];
  await source.download(await source.newest(), percent => percents.push(percent));
  expect(percents.at(-1)).toBe(100);
  expect(installed()).toBe('the old build');
  await source.install();
  expect(installed()).toBe(NEW);
  expect(statSync(appImage).mode & 0o777).toBe(0o750);
  expect(readdirSync(folder).sort()).toEqual([FEED_CONFIG_FILE, 'quorvel.run']);
});

test('a build that was not uploaded whole is not downloaded', async () => {
  // These are 7 bytes where the release promises 13, so the content-length is enough to refuse the
  // build before anything is written.
  sent = 'the new';
  await expect(source.download(release, () => {})).rejects.toThrow('wrong size');
  expect(readdirSync(join(folder, 'update'))).toEqual([]);
});

test('a build that differs from the feed is never installed', async () => {
  namesSize = false;
  // The first is too short. The second also has 13 bytes, so only its hash gives it away. The
  // third is cut off once more than 13 bytes have come.
  for (const wrong of ['', 'the new built', `${NEW} and more`]) {
    sent = wrong;
    await expect(
      source.download(release, () => {}),
      wrong,
    ).rejects.toThrow('damaged');
    // A download forgets the previous one when it begins, so after a failure there is nothing to
    // install.
    await expect(source.install()).rejects.toThrow('No update is ready.');
  }
  sent = NEW;
  await source.download(release, () => {});
  writeFileSync(join(folder, 'update/build'), 'the new built'); // as it may happen while the build waits for the app to end
  // The copy beside the build is checked once more before it is renamed, so the old build stays in
  // place.
  await expect(source.install()).rejects.toThrow('damaged');
  expect(installed()).toBe('the old build');
  await expect(source.download({ ...release, file: 'gone' }, () => {})).rejects.toThrow('status 404');
});

test('a build that the user has put there meanwhile stays', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await source.download(release, () => {});
  writeFileSync(join(folder, 'by hand'), 'a still newer build');
  // The rename puts a different file at this path, which no longer matches the identity noted in
  // beforeEach. The install then warns and returns without failing.
  renameSync(join(folder, 'by hand'), appImage);
  await source.install();
  expect(installed()).toBe('a still newer build');
});

test('only a packaged build with update settings can update itself', () => {
  const o = { resources: folder, appImage, folder, version: '1.0.0' };
  expect(findUpdateSource({ ...o, appImage: undefined })).toBeNull();
  expect(findUpdateSource({ ...o, resources: tmpdir() })).toBeNull();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Settings that cannot be parsed have the same result as missing ones, but are also reported on
  // the console.
  writeFileSync(join(folder, FEED_CONFIG_FILE), 'feed: nowhere\n');
  expect(findUpdateSource(o)).toBeNull();
});
