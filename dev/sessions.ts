// Cookie stores for plain Node. They are the app's own, but have no browser.
import { join } from 'node:path';
import { openSettings } from '../src/main/settings.js';
import { LIVE_SESSION_PARTITION, SESSION_PARTITION, persistSessionCookie } from '../src/main/servers/cookie-stores.js';
import type { Downloads } from '../src/platform/chromium/downloads.js';
import { ChromiumCookieStores, type ChromiumCookieStore } from '../src/platform/chromium/cookie-stores.js';
import type { ConnectionOwner } from '../src/main/servers/connection-owner.js';

/** For tests in which the signed-in person never changes. */
export const SAME_OWNER: Pick<ConnectionOwner, 'hear' | 'confirm' | 'forThisSignIn'> = {
  hear: request => request(),
  confirm: async () => true,
  forThisSignIn: callback => callback,
};

export async function openCookieStores(dataDir: string): Promise<ChromiumCookieStores> {
  const stores = new ChromiumCookieStores(join(dataDir, 'cookies'), null as unknown as Downloads, 'Node');
  await stores.start();
  return stores;
}

/** Signs in on the server's login page, as a person would, and keeps the session as the app does. */
export async function signIn(store: ChromiumCookieStore, server: string, email = 'ann.lee@quorvel.test'): Promise<void> {
  const answer = await store.fetch(`${server}/login`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams({ email, password: 'any' }).toString(),
    redirect: 'manual',
  });
  if (answer.status !== 302) throw new Error(`${server} does not let ${email} in: ${answer.status}.`);
  for (const cookie of await store.cookies(server)) await persistSessionCookie(store, cookie, server);
  await store.flush();
}

/** Creates a data folder with which the app starts signed in, and to v4 production too if `live` is given. */
export async function prepareSignedIn(dataDir: string, server: string, live?: string): Promise<void> {
  const stores = await openCookieStores(dataDir);
  await signIn(stores.get(SESSION_PARTITION), server);
  if (live) await signIn(stores.get(LIVE_SESSION_PARTITION), live);
  openSettings(join(dataDir, 'settings.json')).set({ serverUrl: server, signedIn: true, v4Connected: Boolean(live) });
}
