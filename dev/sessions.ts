// Cookie stores for plain Node. They are the app's own, but have no browser.
import { join } from 'node:path';
import { openSettings } from '../src/main/settings.js';
import { LIVE_SESSION_PARTITION, SESSION_PARTITION, persistSessionCookie } from '../src/main/servers/cookie-stores.js';
import type { Downloads } from '../src/platform/chromium/downloads.js';
import { ChromiumSessions, type ChromiumSession } from '../src/platform/chromium/sessions.js';
import type { ConnectionOwner } from '../src/main/servers/connection-owner.js';

/** For tests in which the signed-in person never changes. */
export const SAME_OWNER: Pick<ConnectionOwner, 'hear' | 'confirm' | 'forThisSignIn'> = {
  hear: request => request(),
  confirm: async () => true,
  forThisSignIn: callback => callback,
};

export async function openSessions(dataDir: string): Promise<ChromiumSessions> {
  const sessions = new ChromiumSessions(join(dataDir, 'cookies'), null as unknown as Downloads, 'Node');
  await sessions.start();
  return sessions;
}

/** Signs in on the server's login page, as a person would, and keeps the session as the app does. */
export async function signIn(session: ChromiumSession, server: string, email = 'ann.lee@quorvel.test'): Promise<void> {
  const answer = await session.fetch(`${server}/login`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams({ email, password: 'any' }).toString(),
    redirect: 'manual',
  });
  if (answer.status !== 302) throw new Error(`${server} does not let ${email} in: ${answer.status}.`);
  for (const cookie of await session.cookies(server)) await persistSessionCookie(session, cookie, server);
  await session.flush();
}

/** Creates a data folder with which the app starts signed in, and to v4 production too if `live` is given. */
export async function prepareSignedIn(dataDir: string, server: string, live?: string): Promise<void> {
  const sessions = await openSessions(dataDir);
  await signIn(sessions.get(SESSION_PARTITION), server);
  if (live) await signIn(sessions.get(LIVE_SESSION_PARTITION), live);
  openSettings(join(dataDir, 'settings.json')).set({ serverUrl: server, signedIn: true, v4Connected: Boolean(live) });
}
