import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { openCookieStores, signIn } from '../../../dev/sessions.js';
import { desktop, v4 } from '../../../dev/server/both-servers.js';
import type { StandIn } from '../../../dev/server/stand-in.js';
import { newFolder } from '../../../dev/test-folder.js';
import type { Source } from '../../contract/data.js';
import { createApiBridge } from './api-bridge.js';
import { PROFILE_PATH, createConnectionOwner, type ConnectionOwner } from './connection-owner.js';
import { LIVE_SESSION_PARTITION, SESSION_PARTITION } from './cookie-stores.js';
import { createDataSource, type DataSource } from './data-source.js';
import { openSettings, type Settings } from '../settings.js';

const NOT_CONNECTED = {
  ok: false,
  status: 0,
  error: 'v4 production is not connected. Connect it in Settings.',
  unsent: 'not-connected',
};
let cookieStores: Awaited<ReturnType<typeof openCookieStores>>;
let settings: Settings;
let owner: ConnectionOwner;
let data: DataSource;
/**
 * The data source's clock in milliseconds. Tests move it forward by hand, and it is not set back
 * between them.
 */
let now = 0;
/**
 * The servers whose sessions were reported as ended, in order. An answer can say `signedOut`
 * without an entry here, so tests check both.
 */
const ended: string[] = [];

beforeEach(async () => {
  ended.length = 0;
  const folder = newFolder();
  cookieStores = await openCookieStores(folder);
  settings = openSettings(join(folder, 'settings.json'));
  const { apiRequest } = createApiBridge(cookieStores);
  owner = createConnectionOwner({
    settings,
    serverOrigin: () => desktop.url,
    // This goes directly to the bridge with an empty callback, so a refusal here adds nothing to
    // `ended`.
    askProfile: () => apiRequest(desktop.url, { path: PROFILE_PATH }, () => {}),
    // The owner and the data source need each other. `data` is assigned after this, which works
    // because it is read only when the function is called.
    forget: () => data.signOutLive(),
  });
  data = createDataSource({ apiRequest, cookieStores, settings, liveServer: v4.url, owner, now: () => now });
  data.onLiveSignedOut(() => ended.push('v4'));
  await signIn(cookieStores.get(SESSION_PARTITION), desktop.url);
  // The log is cleared after the sign-in, so that it holds just the test's own requests.
  desktop.clearLog();
});
/** The page could send any source. */
const ask = (path: string, source = 'qd') =>
  data.dataRequest(desktop.url, { path, source: source as Source }, () => ended.push('desktop'));
const paths = (server: StandIn) => server.log().map(entry => entry.path);
const PROJECTS = '/projects/api/projects/switcher';

test('source and path decide which server answers', async () => {
  await signIn(cookieStores.get(LIVE_SESSION_PARTITION), v4.url);
  // The stored setting counts as a connection, so v4 is not asked for the profile first and its
  // log stays at one request.
  settings.set({ v4Connected: true });
  v4.clearLog();
  // Only the exact text `v4` leads to v4; any other source, even `V4`, goes to the desktop server.
  for (const source of ['', 'qd', 'V4', 'other']) await ask(PROJECTS, source);
  // These two paths go to the desktop server even with the source `v4`.
  await ask('/scrum/api/todos', 'v4');
  await ask('/agent-board/api/board', 'v4');
  expect(paths(desktop)).toEqual([PROJECTS, PROJECTS, PROJECTS, PROJECTS, '/scrum/api/todos', '/agent-board/api/board']);
  expect((await ask(PROJECTS, 'v4')).ok).toBe(true);
  expect(paths(v4)).toEqual([PROJECTS]);
});

test('v4 is not asked before it was connected; a session from an earlier version is used', async () => {
  v4.clearLog();
  expect(await ask(PROJECTS, 'v4')).toEqual(NOT_CONNECTED);
  expect(await data.liveStatus(desktop.url)).toEqual({ origin: v4.url, signedIn: false, user: null });
  expect(paths(v4)).toEqual([]);

  // Moves the clock on, so that the check made without a session no longer counts.
  now += 60_000;
  await signIn(cookieStores.get(LIVE_SESSION_PARTITION), v4.url);
  v4.fail({ path: '/settings/api/my-profile', times: 1 }, 'drop');
  v4.clearLog();
  // Both requests share one question to v4. It is dropped, so neither may treat v4 as connected.
  expect(await Promise.all([ask(PROJECTS, 'v4'), ask(PROJECTS, 'v4')])).toEqual([NOT_CONNECTED, NOT_CONNECTED]);
  // The failed check holds for a minute: at 59,999 ms v4 is not asked again, and one millisecond
  // later it is. The log therefore still has a single entry in between.
  now += 59_999;
  expect(await ask(PROJECTS, 'v4')).toEqual(NOT_CONNECTED);
  expect(paths(v4)).toHaveLength(1);
  now += 1;
  expect((await ask(PROJECTS, 'v4')).ok).toBe(true);
  expect(settings.get('v4Connected')).toBe(true);
});

test('the end of a v4 session is reported, and does not affect the desktop server', async () => {
  await signIn(cookieStores.get(LIVE_SESSION_PARTITION), v4.url);
  expect(await data.liveStatus(desktop.url)).toEqual({
    origin: v4.url,
    signedIn: true,
    user: { name: 'Ann Lee', email: 'ann.lee@quorvel.test' },
  });
  // A server that cannot be reached is shown as trouble, not as the end of the session, so `ended`
  // gets no entry for it.
  v4.fail({ path: '/settings/api/my-profile', times: 1 }, 'drop');
  expect(await data.liveStatus(desktop.url)).toMatchObject({ signedIn: false, trouble: expect.stringContaining("Can't reach") });
  v4.endSessions();
  // The connection is still on record after the first refusal, so the second request is sent and
  // reported too, instead of giving `NOT_CONNECTED`.
  for (const _ of [1, 2]) expect(await ask(PROJECTS, 'v4')).toMatchObject({ status: 401, signedOut: true });
  expect(ended).toEqual(['v4', 'v4']);
  expect(await data.liveStatus(desktop.url)).toEqual({ origin: v4.url, signedIn: false, user: null });
  // Asking for the status found no session either, but this is not reported again.
  expect(ended).toHaveLength(2);

  await data.signOutLive();
  expect(await ask(PROJECTS, 'v4')).toEqual(NOT_CONNECTED);
  expect((await ask(PROJECTS)).ok).toBe(true);
});

test('a late answer to the previous session does not end that of a user who has signed in again', async () => {
  desktop.endSessions();
  const late = ask(PROJECTS);
  // The request above is already under way, so its refusal concerns the earlier sign-in. The
  // caller still gets the answer, but the callback does nothing.
  owner.signedInAnew();
  expect(await late).toMatchObject({ signedOut: true });
  expect(ended).toEqual([]);
  // The server has no valid session in this test, so a request made after the new sign-in is
  // refused as well, and this time it is reported.
  await ask(PROJECTS);
  expect(ended).toEqual(['desktop']);
});

test('an answer that comes after v4 was disconnected does not connect it again', async () => {
  await signIn(cookieStores.get(LIVE_SESSION_PARTITION), v4.url);
  v4.clearLog();
  v4.delay({ path: '/settings/api/my-profile' }, 100);
  const status = data.liveStatus();
  // Waits until v4 has received the question, so that the disconnection falls between the question
  // and its answer.
  await expect.poll(() => paths(v4)).toHaveLength(1);
  await data.signOutLive();
  // The status repeats what v4 answered, but that answer must not write the setting back to true.
  expect((await status).signedIn).toBe(true);
  expect(settings.get('v4Connected')).toBe(false);
});

test('after a new sign-in, v4 is not used until the user is known, and stays connected only for the same one', async () => {
  const enter = async (name: string) => {
    await cookieStores.get(SESSION_PARTITION).clear();
    await signIn(cookieStores.get(SESSION_PARTITION), desktop.url, `${name}@quorvel.test`);
    owner.signedInAnew();
  };
  const connect = async () => {
    await signIn(cookieStores.get(LIVE_SESSION_PARTITION), v4.url);
    settings.set({ v4Connected: true });
    v4.clearLog();
  };
  await connect();
  await enter('ann.lee'); // before this version, the owner was not stored
  // With no owner stored, nobody can tell whose connection it is, so it is ended without asking
  // who signed in.
  expect(await ask(PROJECTS, 'v4')).toEqual(NOT_CONNECTED);

  await connect();
  // Any request for the profile also tells the owner who is signed in. This stores Ann as the
  // owner of the connection.
  await ask(PROFILE_PATH);
  await enter('ann.lee');
  // One failure for each of the three uses of v4 below. The fourth gets its answer, names the same
  // user and finds the connection still there.
  desktop.fail({ path: PROFILE_PATH, times: 3 }, 'drop');
  const trouble = 'v4 production is not used until the desktop server has said who signed in.';
  expect(await ask(PROJECTS, 'v4')).toMatchObject({ status: 0, error: trouble });
  expect(await data.liveStatus(desktop.url)).toMatchObject({ signedIn: false, trouble });
  await expect(data.fileServer(desktop.url, 'v4', () => {})).rejects.toThrow(trouble);
  expect(paths(v4)).toEqual([]);
  expect((await ask(PROJECTS, 'v4')).ok).toBe(true);

  // The answer to the previous user's request says nothing about the next one.
  desktop.delay({ path: PROFILE_PATH, times: 1 }, 200);
  // Sent with Ann's session and delayed, so that its answer arrives after the next sign-in. If it
  // counted, the connection would be confirmed as Ann's while Bo is signed in.
  const late = ask(PROFILE_PATH);
  await expect.poll(() => paths(desktop).at(-1)).toBe(PROFILE_PATH);
  await enter('bo.ray');
  v4.clearLog();
  await late;
  // The owner asks again, learns that it is Bo, and ends Ann's connection before anything is sent
  // to v4.
  expect(await ask(PROJECTS, 'v4')).toEqual(NOT_CONNECTED);
  expect(paths(v4)).toEqual([]);
});

test('users who change their email address still count as the same, even if they sign in with the new one', async () => {
  await ask(PROFILE_PATH);
  const ann = owner.person();
  desktop.world.people.need(7).email = 'ann@new.test';
  // There was no sign-in since the last answer, so the new email must be the same person's. It is
  // stored as leading to the first one.
  await ask(PROFILE_PATH);
  expect(owner.person()).toBe(ann);
  const people = [];
  // Bo signs in between, which replaces the stored owner. The link from Ann's new email to her
  // first one must outlast that.
  for (const email of ['bo.ray@quorvel.test', 'ann@new.test']) {
    await signIn(cookieStores.get(SESSION_PARTITION), desktop.url, email);
    owner.signedInAnew();
    await ask(PROFILE_PATH);
    people.push(owner.person());
  }
  expect(people).toEqual([`${desktop.url} bo.ray@quorvel.test`, ann]);
});

test('a desktop server that is v4 production itself has no second connection', async () => {
  // The desktop server's address is v4's own here, so the request is answered with an explanation
  // and not sent.
  const asked = await data.dataRequest(v4.url, { path: PROJECTS, source: 'v4' }, () => {});
  expect(asked.error).toBe('This app is signed in to v4 production itself, so its v4 projects are already listed.');
  expect(await data.liveStatus(v4.url)).toMatchObject({ signedIn: false });
  expect(paths(v4)).toEqual([]);
});
