/*
 * Runs the task file functions against two local test servers, one as the desktop server and one
 * as v4, through an API bridge and a data source built as in the app. Before each test the
 * sessions, settings and functions are built anew and the servers' logs are emptied. A test then
 * makes a server fail, redirect or answer differently, and checks the result together with the
 * requests in the logs, the reported sign-outs and the recorded downloads.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { desktop, v4 } from '../../../dev/server/both-servers.js';
import { SAME_OWNER, openCookieStores, signIn } from '../../../dev/sessions.js';
import { newFolder } from '../../../dev/test-folder.js';
import { SOURCES, attachmentProblem, type TaskFileUpload } from '../../contract/data.js';
import { unfinishedWork } from '../../system/unfinished-work.js';
import { createApiBridge } from './api-bridge.js';
import { LIVE_SESSION_PARTITION, SESSION_PARTITION } from './cookie-stores.js';
import { createDataSource } from './data-source.js';
import { openSettings } from '../settings.js';
import { createTaskFiles, type TaskFiles } from './task-files.js';

/**
 * Written out instead of imported, so that a changed preview limit makes a test fail.
 */
const LIMIT = 20 * 1024 * 1024;
const WIKI_FILE = '/wiki/docs/attachments/file/7';
const LIMITS_PATH = '/scrum/api/tasks/attachment-limits';
const ELSEWHERE = 'This file is served from an address that cannot be previewed. Download it instead.';

/** A host that serves files over plain http, without a sign-in. */
let storage: Server;
let cookieStores: Awaited<ReturnType<typeof openCookieStores>>;
let files: TaskFiles;
/**
 * The clock of the remembered limits. It is not set back between tests, which does no harm because
 * each test gets new functions that remember nothing yet.
 */
let now = 0;
let serverOrigin: string;
let ended: string[];
let downloaded: string[];

beforeAll(async () => {
  storage = createServer((_, response) => response.end('kept elsewhere'));
  await new Promise<void>(done => storage.listen(0, '127.0.0.1', done));
});
afterAll(() => void storage.close());

beforeEach(async () => {
  [ended, downloaded, serverOrigin] = [[], [], desktop.url];
  const folder = newFolder();
  cookieStores = await openCookieStores(folder);
  for (const [partition, server] of [
    [SESSION_PARTITION, desktop],
    [LIVE_SESSION_PARTITION, v4],
  ] as const) {
    await signIn(cookieStores.get(partition), server.url);
    // Reads the whole response but writes no file. The entry holds the byte count and the
    // suggested name, such as `3 plan.txt`.
    cookieStores.get(partition).save = async (response, name) => {
      downloaded.push(`${(await response.bytes()).length} ${name}`);
      return null;
    };
  }
  const settings = openSettings(join(folder, 'settings.json'));
  // Without this, the first call for v4 would ask for the profile there to adopt the session, and
  // that request would show up in the log.
  settings.set({ v4Connected: true });
  const { apiRequest } = createApiBridge(cookieStores);
  const data = createDataSource({ apiRequest, cookieStores, settings, liveServer: v4.url, owner: SAME_OWNER });
  data.onLiveSignedOut(() => ended.push('v4'));
  // The origin and the time are passed as functions, so a test can change `serverOrigin` or `now`
  // later and the functions made here notice it.
  files = createTaskFiles({ data, serverOrigin: () => serverOrigin, onSignedOut: () => ended.push('desktop'), now: () => now });
  for (const server of [desktop, v4]) server.clearLog();
});

const storageUrl = () => `http://127.0.0.1:${(storage.address() as AddressInfo).port}/kept`;
/**
 * Compares only the end of the path, so `/attachments` counts uploads to any task but not the
 * question for `/attachment-limits`.
 */
const asked = (path: string, server = desktop) => server.log().filter(entry => entry.path.endsWith(path)).length;

/** The address of a new file of task 4. */
function grown(what: 'file' | 'unsizedFile', size: number): string {
  desktop.grow(what, size);
  // The new file is recognised by its size. Of several with the same size, the last one is taken.
  const { id } = desktop.world.files.where(file => file.bytes.length === size).at(-1)!;
  return `/scrum/api/tasks/4/files/${id}/download`;
}

// Each path misses one of the two patterns by a detail. The line break matters because `$` without
// the `m` flag matches only at the very end of the text.
test.each([
  `${WIKI_FILE}/`,
  `${WIKI_FILE}?x=1`,
  `${WIKI_FILE}\n`,
  `/x${WIKI_FILE}`,
  '/scrum/api/tasks/4/files/a/download',
  '/scrum/api/tasks/4/files/1',
  '//elsewhere.example/wiki/docs/attachments/file/7',
])('no request goes to %j', async path => {
  await expect(files.previewTaskFile(path, 'qd')).rejects.toThrow('This file cannot be previewed from here.');
  await expect(files.downloadTaskFile(path, 'qd')).rejects.toThrow('This file cannot be downloaded from here.');
  expect(desktop.log()).toEqual([]);
});

// The limit is checked twice: against `content-length` before reading, and against the bytes
// received so far. A missing header counts as 0 and passes the first check, so only the second can
// stop such a file.
test.each(['file', 'unsizedFile'] as const)('a preview accepts a %s of 20 MiB, and not a byte more', async kind => {
  const whole = await files.previewTaskFile(grown(kind, LIMIT), 'qd');
  expect([whole.mime, whole.size, Buffer.from(whole.base64, 'base64').length]).toEqual(['image/png', LIMIT, LIMIT]);
  await expect(files.previewTaskFile(grown(kind, LIMIT + 1), 'qd')).rejects.toThrow(
    'The file is larger than 20 MB, so it cannot be previewed. Download it instead.',
  );
});

test('a preview follows the server to where the file is kept, over https or on the server itself', async () => {
  const moved = (redirect: string) => desktop.fail({ path: WIKI_FILE }, { redirect });
  moved(grown('file', 3));
  expect((await files.previewTaskFile(WIKI_FILE, 'qd')).size).toBe(3);

  // Another port is another origin, and the address is not https, so `mayServe` turns it down
  // after the redirect has been followed.
  moved(storageUrl());
  await expect(files.previewTaskFile(WIKI_FILE, 'qd')).rejects.toThrow(ELSEWHERE);

  const cookieStore = cookieStores.get(SESSION_PARTITION);
  const { fetch } = cookieStore;
  // Answers one outside address without using the network. The original function is called with
  // `cookieStore` as `this`, since it was taken off its object.
  cookieStore.fetch = (url, init) =>
    url === 'https://files.example/a'
      ? Promise.resolve(new Response('there', { headers: { 'content-type': 'Text/Plain; charset=UTF-8' } }))
      : fetch.call(cookieStore, url, init);
  moved('https://files.example/a');
  expect(await files.previewTaskFile(WIKI_FILE, 'qd')).toEqual({ mime: 'text/plain', base64: btoa('there'), size: 5 });
});

test("a login page is never taken for the file, and ends only the session of the file's server", async () => {
  for (const server of [desktop, v4]) server.endSessions();
  const path = '/scrum/api/tasks/4/files/1/download';
  for (const source of SOURCES) {
    await expect(files.previewTaskFile(path, source)).rejects.toThrow('Signed out.');
    await expect(files.downloadTaskFile(path, source)).rejects.toThrow('Signed out.');
    await expect(files.userPhoto('ann.png', source)).rejects.toThrow('Signed out.');
  }
  // Three calls for each source, and each reports the end of the session once. The order follows
  // `SOURCES`.
  expect(ended).toEqual(['desktop', 'desktop', 'desktop', 'v4', 'v4', 'v4']);
  expect(downloaded).toEqual([]);
});

test('a download goes through the session of its server; one that the server refuses fails', async () => {
  const path = grown('file', 3);
  await files.downloadTaskFile(path, 'qd', 'plan.txt');
  expect(downloaded).toEqual(['3 plan.txt']);
  expect(asked(path)).toBe(1);
  // The functions are called without their object here, as the channel handlers do, so they must
  // not use `this`.
  for (const get of [files.downloadTaskFile, files.previewTaskFile])
    await expect(get('/scrum/api/tasks/4/files/99999/download', 'qd')).rejects.toThrow('The file could not be loaded (404).');
  // A broken connection gives an error with a cause, which `transferError` turns into a readable
  // sentence. The 404 error above has no cause and passes unchanged.
  desktop.fail({ path }, 'drop');
  for (const get of [files.downloadTaskFile, files.previewTaskFile])
    await expect(get(path, 'qd')).rejects.toThrow("Can't reach the server (other side closed).");
});

test('the rules for files are kept for ten minutes, for each server and source', async () => {
  expect(await files.attachmentLimits('qd')).toEqual({ blockedExtensions: ['exe', 'htaccess'], maxFileSizeMb: 10 });
  await files.attachmentLimits('qd');
  await files.attachmentLimits('v4');
  // Three calls lead to two requests: the second one for `qd` is answered from memory, while `v4`
  // is remembered separately.
  expect([asked(LIMITS_PATH), asked(LIMITS_PATH, v4)]).toEqual([1, 1]);
  // Exactly ten minutes are enough for the answer to expire.
  now += 10 * 60_000;
  desktop.fail({ path: LIMITS_PATH, times: 1 }, { status: 500, error: 'Out of order' });
  await expect(files.attachmentLimits('qd')).rejects.toThrow('The server did not say which files it accepts.');
  // The failure before this was not remembered, so the server is asked again. Extensions become
  // lower case and the text `2.5` becomes a number.
  desktop.reply({ path: LIMITS_PATH, times: 1 }, 200, { data: { blockedExtensions: ['EXE'], maxFileSizeMb: '2.5' } });
  expect(await files.attachmentLimits('qd')).toEqual({ blockedExtensions: ['exe'], maxFileSizeMb: 2.5 });
  serverOrigin = desktop.url.replace('127.0.0.1', 'localhost'); // a different name, so another server for the app
  await expect(files.attachmentLimits('qd')).rejects.toThrow('Signed out.');
});

// An extension needs a dot in the plain file name and something after it, so `exe`, `exe.` and
// `a.d/exe` pass. 2.5 MB are 2.5 × 1,048,576 = 2,621,440 bytes, which is still accepted.
test.each([
  ['empty.txt', 0, 'The file is empty.'],
  ['C:\\x\\run.EXE', 1, 'Files of type .exe cannot be attached.'],
  ['.htaccess', 1, 'Files of type .htaccess cannot be attached.'],
  ['exe', 1, null],
  ['exe.', 1, null],
  ['a.d/exe', 1, null],
  ['big.txt', 2_621_440, null],
  ['big.txt', 2_621_441, 'The file is larger than the 2.5 MB limit.'],
])('%s of %i bytes: %s', (name, size, problem) => {
  expect(attachmentProblem({ blockedExtensions: ['exe', 'htaccess'], maxFileSizeMb: 2.5 }, name, size)).toBe(problem);
});

const file: TaskFileUpload = { taskId: 4, source: 'qd', name: 'notes.txt', base64: btoa('hello') };

test('a file reaches the task with its plain name and type', async () => {
  // The total is known only from the answer to an upload, so one is made first.
  const before = (await files.uploadTaskFile(file)).total;
  const { items, total } = await files.uploadTaskFile({
    ...file,
    name: '/home/ann/my\u0000 "notes".txt ',
    mime: 'Text/Plain; charset=utf-8',
    base64: 'aGVs\nbG8_',
  });
  expect(total).toBe(before + 1);
  // The folders, the control character and the outer space are removed by `uploadName`; the quotes
  // become underscores later. Decoding skips the line break and accepts `_`, so eight characters
  // give 6 bytes.
  expect(items[0]).toMatchObject({ name: 'my _notes_.txt', size: 6 });
  // The parameter after the semicolon does not fit `MIME_PATTERN`, so the default type is sent.
  expect(desktop.world.files.where(f => f.name === 'my _notes_.txt')[0]!.type).toBe('application/octet-stream');
});

test('an upload counts as unfinished work from its first question to the server until it ends or fails', async () => {
  // Functions, so that each step starts only in its turn and the count never includes two of them.
  const steps = [() => files.attachmentLimits('qd'), () => files.uploadTaskFile(file), () => files.uploadTaskFile(file)];
  for (const step of steps) {
    const running = step().catch(() => {});
    // Checked without waiting first: the work has to count from the moment of the call.
    expect(unfinishedWork()).toBe(1);
    await running;
    expect(unfinishedWork()).toBe(0);
    desktop.fail({ path: '/scrum/api/tasks/4/attachments' }, 'drop');
  }
});

// The last two cases hit different checks. 10 MB allow 3,495,254 × 4 = 13,981,016 characters, so
// one more is refused before decoding. A file of 10,485,761 bytes has exactly that many characters
// and is refused by its decoded size.
test.each<[string, Partial<Record<keyof TaskFileUpload, unknown>>]>([
  ['Unknown task.', { taskId: 1.5 }],
  ['Unknown task.', { taskId: 'x' }],
  ['The file name must be 1 to 255 characters.', { name: 'folder/\u0007' }],
  ['The file name must be 1 to 255 characters.', { name: 'x'.repeat(256) }],
  ['The file is empty.', { base64: 5 }],
  ['Files of type .exe cannot be attached.', { name: 'a.exe' }],
  ['The file is larger than the 10 MB limit.', { base64: 'A'.repeat(13_981_017) }],
  ['The file is larger than the 10 MB limit.', { base64: Buffer.alloc(10_485_761).toString('base64') }],
])('an upload is refused before it is sent: %s', async (reason, change) => {
  await expect(files.uploadTaskFile({ ...file, ...change } as TaskFileUpload)).rejects.toThrow(reason);
  expect(asked('/attachments')).toBe(0);
});

test("a file of exactly the maximum size is uploaded, and the server's reason for a refusal is shown", async () => {
  const base64 = Buffer.alloc(10_485_760).toString('base64');
  expect((await files.uploadTaskFile({ ...file, base64 })).items[0]).toMatchObject({ size: 10_485_760 });
  const rule = { path: '/scrum/api/tasks/4/attachments', times: 1 };
  // A refusal can come with status 200, so `success: false` counts as well as the status.
  desktop.reply(rule, 200, { success: false, error: 'Your disk quota is used up.' });
  await expect(files.uploadTaskFile(file)).rejects.toThrow('Your disk quota is used up.');
  desktop.fail(rule, { status: 403, error: 'FORBIDDEN' });
  await expect(files.uploadTaskFile(file)).rejects.toThrow('You do not have permission for this in Quorvel.');
  desktop.reply(rule, 413, { success: false });
  await expect(files.uploadTaskFile(file)).rejects.toThrow('The upload failed (413).');
  // A gateway's page is not JSON, so only its status is shown.
  desktop.fail(rule, { status: 502, text: '<h1>Bad gateway</h1>' });
  await expect(files.uploadTaskFile(file)).rejects.toThrow('The upload failed (502).');
  desktop.fail(rule, { status: 200 });
  expect(await files.uploadTaskFile(file)).toEqual({ items: [], total: 0 });
});

test('a photo comes from its own server and has to be a picture, and its name cannot lead to another path', async () => {
  const name = desktop.world.people.where(person => Boolean(person.photo))[0]!.photo!;
  expect((await files.userPhoto(name, 'qd'))?.type).toBe('image/png');
  expect(desktop.log()[0]!.address).toMatch(/\/users\/image_thumb\/\?type=photos&file=[^&]+&sizex=64&sizey=64&quality=100$/);
  expect(await files.userPhoto('nobody.png', 'v4')).toBeNull();
  // The type is found from the bytes, so a script sent with status 200 is not returned as a photo.
  v4.reply({ path: '/users/image_thumb/' }, 200, 'alert(1)');
  expect(await files.userPhoto(name, 'v4')).toBeNull();
  const { length } = desktop.log();
  // These names do not fit the pattern, so null is returned before any request, as the unchanged
  // log shows.
  for (const bad of ['', '../a.png', 'a b', 'x'.repeat(201)]) expect(await files.userPhoto(bad, 'qd')).toBeNull();
  expect(desktop.log().length).toBe(length);
});
