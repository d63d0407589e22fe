/*
 * Checks how long cookies live once the stores of both servers are configured. A change listener
 * in each store writes a session cookie again with an expiry if it belongs to that store's server.
 * The tests set cookies, let the listener do its work and read what the store then holds. Opening
 * the same folder a second time stands for a restart of the app.
 */
import { expect, test } from 'vitest';
import { openCookieStores } from '../../../dev/sessions.js';
import { newFolder } from '../../../dev/test-folder.js';
import type { Cookie } from '../../platform/platform.js';
import { LIVE_SESSION_PARTITION, SESSION_PARTITION, configureSession } from './cookie-stores.js';

const DAYS_30 = 30 * 24 * 3600;
const inAnHour = Math.floor(Date.now() / 1000) + 3600;

/**
 * The stores are configured before a test sets any cookie, because the expiry is added when a
 * change is reported.
 */
async function openConfigured(folder: string) {
  const cookieStores = await openCookieStores(folder);
  configureSession({
    cookieStores,
    version: '1.2.3',
    serverOrigin: () => 'https://team.a.example',
    liveServer: 'https://v4.example',
    progressWindow: () => null,
  });
  return cookieStores;
}

test('session cookies of each server are kept for 30 days, in their own store; others are left alone', async () => {
  const folder = newFolder();
  const cookieStores = await openConfigured(folder);
  const desktop = cookieStores.get(SESSION_PARTITION);
  const v4 = cookieStores.get(LIVE_SESSION_PARTITION);
  expect(desktop.userAgent).toMatch(/ QuorvelDesktop\/1\.2\.3$/);

  const [team, v4Page] = ['https://team.a.example/scrum/', 'https://v4.example/'];
  await desktop.setCookie(team, { name: 'own', value: '1', path: '/scrum', httpOnly: true });
  // A cookie of the parent domain is also sent to `team.a.example`, so it counts as the server's
  // own.
  await desktop.setCookie(team, { name: 'parent', value: '1', domain: 'a.example' });
  await desktop.setCookie(team, { name: 'dated', value: '1', expires: inAnHour });
  await desktop.setCookie('https://other.example/', { name: 'other', value: '1' });
  // This is v4's address in the desktop server's store. Each store extends the cookies of its own
  // server only, so this one stays a session cookie.
  await desktop.setCookie(v4Page, { name: 'strange', value: '1' });
  await v4.setCookie(v4Page, { name: 'v4', value: '1' });
  // The listener does not wait for the cookies it writes again, but the checks below need them to
  // be finished.
  await Promise.all([desktop.flush(), v4.flush()]);

  // Gives the seconds each cookie has left, rounded to whole minutes so that the running time of
  // the test does not matter: 3,598 becomes 3,600. A session cookie gives undefined.
  const left = (cookies: Cookie[]) =>
    Object.fromEntries(cookies.map(c => [c.name, c.expires && Math.round((c.expires - Date.now() / 1000) / 60) * 60]));
  expect(left(await desktop.cookies())).toEqual({
    own: DAYS_30,
    parent: DAYS_30,
    dated: 3600,
    other: undefined,
    strange: undefined,
  });
  expect(left(await v4.cookies())).toEqual({ v4: DAYS_30 });
  // Writing a cookie again must keep its path and flags. `own` stays bound to its host because its
  // domain is left out when it is written.
  expect(await desktop.cookies(team)).toMatchObject([
    { name: 'own', path: '/scrum', httpOnly: true, hostOnly: true },
    { name: 'parent', domain: 'a.example', hostOnly: false },
    { name: 'dated' },
  ]);

  // The stores after a restart.
  const again = (await openCookieStores(folder)).get(SESSION_PARTITION);
  expect((await again.cookies()).map(c => c.name).sort()).toEqual(['dated', 'own', 'parent']);
});

test('a session that the server has renewed just before a sign-out ends with the sign-out', async () => {
  const desktop = (await openConfigured(newFolder())).get(SESSION_PARTITION);
  // Both calls start together, so the listener may still be adding the expiry when the store is
  // cleared. If that write came last, the session would be back after the sign-out.
  await Promise.all([desktop.setCookie('https://team.a.example/', { name: 'own', value: '1' }), desktop.clear()]);
  expect(await desktop.cookies()).toEqual([]);
});
