// Signing in and out, as a user does it in the running app.
import { readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { freePort } from '../dev/free-port.js';
import { desktop, v4 } from '../dev/server/both-servers.js';
import { startStandIn } from '../dev/server/stand-in.js';
import type { ViewElement } from '../src/contract/view.js';
import { run } from '../src/system/run.js';
import { clickAway, TestApp, until } from '../dev/test-app.js';
import { logIn } from './log-in.js';

let app: TestApp;

beforeEach(async () => {
  // Each test gets an app of its own, while the two servers are shared by the tests. Vitest runs
  // the returned function after the test, also when it has failed.
  app = await TestApp.start({ env: { QV_DEFAULT_SERVER_URL: desktop.url, QV_LIVE_SERVER_URL: v4.url } });
  return () => app.stop();
});

/**
 * These look the window up at each use, because signing in and out closes one window and opens
 * another. A page that was kept from before would belong to a closed window.
 */
const signIn = () => app.page('/signin.html');
const workbench = () => app.page('/index.html');

/** The address that the app opened last in the system browser. */
const opened = (contains: string) =>
  until(
    `the browser at ${contains}`,
    async () => (await app.asked('xdg-open')).trimEnd().split('\n').at(-1)?.match(contains)?.input,
  );

/** Does what the system browser would do: signs the person in, and returns with a link of the app's own scheme. */
async function browse(start: string): Promise<string> {
  // The redirect leads to the app's own scheme, which `fetch` cannot load. With `manual` it stops
  // at the answer, whose `location` header is the link.
  const answer = await fetch(start, { redirect: 'manual' });
  return answer.headers.get('location')!;
}

/**
 * The link is handed over by starting the app a second time. That process ends with code 0, while
 * the one that was already running opens the workbench. The link is returned so that a test can
 * use it once more.
 */
async function signInByBrowser(): Promise<string> {
  await (await signIn()).getByRole('button', { name: 'Sign in with browser' }).click();
  await (await signIn()).getByText('Continue in your browser.').waitFor();
  const link = await browse(await opened('/desktop-auth/start'));
  expect(link).toMatch(/^quorvel:\/\/auth\/callback\?/);
  expect((await app.launchAgain(link)).code).toBe(0);
  await (await workbench()).getByText('Ann Lee').first().waitFor();
  return link;
}

test('through the system browser; the session is kept after a restart, and the code works once', async () => {
  // Links open the app that was started last. Here that was another one, with its own data folder.
  const entry = join(app.folder, 'share/applications/quorvel.desktop');
  // The entry may not be there at once, so a failed read counts as "not yet". Its text is kept to
  // check that signing in by browser puts exactly this entry back.
  const own = await until('the desktop entry', () => readFile(entry, 'utf8').catch(() => null));
  await writeFile(entry, 'The entry of the other app');
  const link = await signInByBrowser();
  await expect.poll(() => readFile(entry, 'utf8')).toBe(own);
  // The workbench can be there before the sign-in window has gone. Without this wait, the list of
  // windows below could still contain both.
  await until('the sign-in window to close', async () => !(await app.windows()).includes('/signin.html'));

  // The restart has to wait until the old process has ended, as both use the same data folder.
  app.process.kill();
  await app.ended();
  await app.restart();
  await (await workbench()).getByText('Ann Lee').first().waitFor();

  // Any web page can open such a link. While the workbench is open, it only brings the window to the front.
  await app.launchAgain(link);
  expect(await app.windows()).toEqual(['/index.html']);

  // The app notices that a session has ended at the next call.
  desktop.endSessions();
  // This call is how the app learns that the session is over. Its window closes in the course of
  // it, which can make `evaluate` reject, so the error is ignored and the message on the sign-in
  // page is what counts.
  await (await workbench()).evaluate(() => window.qv.api({ path: '/settings/api/my-profile', source: 'qd' })).catch(() => {});
  await (await signIn()).getByText('Your session ended. Please sign in again.').waitFor();
  // Now no workbench is open and no attempt is waiting, so the same link gets an answer of its
  // own.
  await app.launchAgain(link);
  await (await signIn()).getByText('This sign-in link has expired. Please sign in again.').waitFor();
});

test('a link with another state is refused, and ends the attempt', async () => {
  const page = await signIn();
  await page.getByRole('button', { name: 'Sign in with browser' }).click();
  const link = await browse(await opened('/desktop-auth/start'));
  // The pattern stops at the next `&`, so only the state changes and the rest of the link stays
  // valid.
  await app.launchAgain(link.replace(/state=[^&]+/, 'state=wrong'));
  await page.getByText('This sign-in link does not match the current sign-in. Please try again.').waitFor();
  // This is the right link, unchanged. It is refused as expired, not as a mismatch, because the
  // wrong one has already ended the attempt.
  await app.launchAgain(link);
  await page.getByText('This sign-in link has expired. Please sign in again.').waitFor();
});

test('an attempt that was replaced by another one does not disturb a person who has signed in', async () => {
  const start = await signIn();
  /** Starts an attempt, after which the server is slow to answer the link. */
  async function attempt(button: string): Promise<string> {
    // `opened` would be content with the address of an earlier attempt, as all of them contain the
    // same path. So this first waits until the record of opened addresses has grown.
    const before = (await app.asked('xdg-open')).length;
    await start.getByRole('button', { name: button }).click();
    await until('the browser', async () => (await app.asked('xdg-open')).length > before);
    return browse(await opened('/desktop-auth/start'));
  }
  const exchange = { path: '/desktop-auth/exchange', times: 1 };
  // Both rules hold for one request: the first exchange is held for 12 seconds and then dropped.
  // It thus fails long after the second attempt, which takes 6 seconds, has signed the person in.
  desktop.delay(exchange, 12_000);
  desktop.fail(exchange, 'drop');
  await app.launchAgain(await attempt('Sign in with browser'));
  // The first link must have reached the server before the next attempt starts. Otherwise the
  // second exchange could use up the rules that are meant for the first.
  await until('the first link', () => desktop.log().some(entry => entry.path === exchange.path));
  desktop.delay(exchange, 6000);
  await app.launchAgain(await attempt('Open browser again'));
  // The link of this third attempt is never given to the app. The workbench that opens next
  // therefore comes from the second link, although a newer attempt was begun in the meantime.
  await attempt('Open browser again');
  const page = await workbench();
  await page.getByText('Ann Lee').first().waitFor();

  await app.launchAgain('quorvel://auth/callback?state=of-a-web-page');
  // Only after this line in the output has the late failure happened. Checking the windows earlier
  // would prove nothing.
  await until('the end of the first attempt', () => app.output.includes('[auth] code exchange failed'));
  await page.evaluate(() => void window.qv.liveSignIn()); // windows open one after the other, so this one would come after the sign-in page
  await app.page('/server.html');
  expect((await app.windows()).sort()).toEqual(['/index.html', '/server.html']);
});

test('an attempt that fails late does not close the window in which somebody is signing in', async () => {
  const start = await signIn();
  await start.getByRole('button', { name: 'Sign in with browser' }).click();
  const exchange = { path: '/desktop-auth/exchange' };
  // The delay leaves time to open the server's own login page in the app before the exchange
  // fails.
  desktop.delay(exchange, 10_000);
  desktop.fail(exchange, 'drop');
  await app.launchAgain(await browse(await opened('/desktop-auth/start')));
  await until('the exchange', () => desktop.log().some(entry => entry.path === exchange.path));
  await clickAway(start.getByRole('button', { name: 'Trouble signing in?' }));
  await app.page(`${desktop.url}/login`);
  // The failure arrives while the login page is open. The login below can succeed only if that
  // window is still there.
  await until('the end of the attempt', () => app.output.includes('[auth] code exchange failed'));
  await logIn(app, desktop, 'ann.lee@quorvel.test');
  await (await workbench()).getByText('Ann Lee').first().waitFor();
});

test('after a session has ended while the app was closed, the sign-in page opens', async () => {
  await signInByBrowser();
  app.process.kill();
  await app.ended();
  // The app is not running at this moment, so it can find out only when it starts again.
  desktop.endSessions();
  await app.restart();
  await (await signIn()).getByText('Your session ended. Please sign in again.').waitFor();
  // An array becomes a string with commas between its items, so this is true only for a single
  // window. With two it would be something like "/index.html,/signin.html".
  await until('the sign-in window alone', async () => String(await app.windows()) === '/signin.html');
});

test('a server that cannot be reached is tried again', async () => {
  const port = await freePort();
  // A server is started and closed again to get a well-formed address at which nothing listens.
  // The port is kept, so that the server started later has the same address and "Try again" can
  // reach it.
  const gone = await startStandIn({ kind: 'desktop', port });
  await gone.close();
  const page = await signIn();
  await page.getByRole('button', { name: 'Change' }).click();
  await page.getByLabel('Server address').fill(gone.url);
  await clickAway(page.getByRole('button', { name: 'Trouble signing in?' }));
  const frame = await app.page('/server.html');
  await frame.getByText(`Quorvel couldn't connect to ${new URL(gone.url).host}.`).waitFor();
  await frame.getByText('ERR_CONNECTION_REFUSED').waitFor();

  const back = await startStandIn({ kind: 'desktop', port });
  await frame.getByRole('button', { name: 'Try again' }).click();
  await logIn(app, back, 'ann.lee@quorvel.test');
  await (await workbench()).getByText('Ann Lee').first().waitFor();
  await back.close();
});

test('with e-mail and password in the app, then out again', async () => {
  const page = await signIn();
  await page.getByRole('button', { name: 'Change' }).click();
  await page.getByLabel('Server address').fill('http://quorvel.example');
  await page.keyboard.press('Enter');
  await page.getByText('The server must use https.').waitFor();
  await page.getByLabel('Server address').fill(desktop.url);
  // Two presses at once, and the late submit and second click below, must together open the
  // browser only once. The count of lines in the record checks this.
  await Promise.all([page.keyboard.press('Enter'), page.keyboard.press('Enter')]);
  await page.getByText('Continue in your browser.').waitFor();
  await page.locator('#server-form').evaluate((form: HTMLFormElement) => form.requestSubmit()); // an Enter that comes late
  await page.getByRole('button', { name: 'Open browser again' }).dispatchEvent('click', { detail: 2 }); // of a double click
  const oldLink = await browse(await opened('/desktop-auth/start'));
  expect((await app.asked('xdg-open')).trimEnd().split('\n')).toHaveLength(1);
  await rm(join(app.folder, 'xdg-open.answer')); // it fails from now on
  await page.getByRole('button', { name: 'Open browser again' }).click();
  await page.getByText('Your browser could not be opened.').waitFor();
  // Only the first request for the login page hangs. The test waits until the server has logged
  // it, so that the reload by key is a second request, which is answered.
  desktop.fail({ path: '/login', times: 1 }, 'hang');
  await clickAway(page.getByRole('button', { name: 'Trouble signing in?' }));
  await (await app.page('/server.html')).getByText(`Waiting for ${new URL(desktop.url).host}...`).waitFor();
  await until('the request that hangs', () => desktop.log().some(({ path }) => path === '/login'));
  await app.launchAgain(oldLink); // an old browser tab must not close the window in which somebody signs in
  await app.xdotool('key', 'ctrl+r');
  await logIn(app, desktop, 'bo.ray@quorvel.test');
  await (await workbench()).getByText('Bo Ray').first().waitFor();
  await until('the workbench alone', async () => String(await app.windows()) === '/index.html');

  // what a page of the server has opened is closed with the workbench
  const inside = await workbench();
  // The listener is added before the view is put into the page, so that `ready` cannot be missed.
  // The script that opens the pop-up is not awaited.
  await inside.evaluate(async url => {
    const view = document.createElement('qv-view') as ViewElement;
    view.setAttribute('src', url);
    const ready = new Promise(r => view.addEventListener('ready', r));
    document.body.append(view);
    await ready;
    void view.run('void open("/wiki", "_blank", "width=500,height=400")');
  }, `${desktop.url}/projects`);
  await until('the pop-up', async () => (await app.windows()).length === 2);

  // `void` keeps `evaluate` from waiting for the promise of `signOut`, as the page itself is
  // closed by it.
  await inside.evaluate(() => void window.qv.signOut());
  await (await signIn()).getByText('You have been signed out.').waitFor();
  // The pop-up counts as a window too, so this also shows that it was closed.
  await until('the sign-in window alone', async () => String(await app.windows()) === '/signin.html');
});

test('v4 production is connected in its own window, disconnected without affecting the rest, and removed by a sign-out', async () => {
  await signInByBrowser();
  const page = await workbench();
  const projects = () => page.evaluate(() => window.qv.api({ path: '/projects/api/projects/switcher', source: 'v4' }));
  expect((await projects()).error).toBe('v4 production is not connected. Connect it in Settings.');

  await page.evaluate(() => {
    // The mark lives on the `window` of the current document, so a reload removes it. When `qv` is
    // there and `old` is not, the page has been loaded anew. During the change `evaluate` may
    // reject, which counts as "not yet".
    Object.assign(window, { old: true });
    void window.qv.liveSignIn();
  });
  await logIn(app, v4, 'ann.lee@quorvel.test');
  await until('the new page', () => page.evaluate(() => 'qv' in window && !('old' in window)).catch(() => false));
  expect((await projects()).ok).toBe(true);
  expect(await page.evaluate(() => window.qv.liveStatus())).toMatchObject({ signedIn: true, user: { name: 'Ann Lee' } });

  // Only the v4 session ends. The next two checks show that v4 calls report it while calls to the
  // other server still succeed.
  v4.endSessions();
  expect(await projects()).toMatchObject({ signedOut: true });
  expect((await page.evaluate(() => window.qv.api({ path: '/settings/api/my-profile', source: 'qd' }))).ok).toBe(true);
  const banner = page.getByText('Your v4 production session ended.');
  await banner.waitFor();
  await page.getByRole('button', { name: 'Reconnect' }).click();
  await page.getByRole('button', { name: 'Waiting for sign-in...' }).click();
  await logIn(app, v4, 'ann.lee@quorvel.test');
  // `projects` can reject while the page is being replaced, so an error only means another try.
  await until('v4 again', async () => (await projects().catch(() => null))?.ok);
  await banner.waitFor({ state: 'detached' });

  // Even on a full disk, signing out works and removes the cookies of both servers.
  const cookieFiles = async () => (await readdir(join(app.dataDir, 'cookies'))).filter(name => name.endsWith('.json'));
  await expect.poll(cookieFiles).toHaveLength(2);
  // The limit is set on the running process, and the colon after 0 leaves the hard limit as it
  // was. From now on the app cannot write data to any file, but it can still delete files, which
  // is what the sign-out needs.
  expect((await run('prlimit', [`--pid=${app.process.pid}`, '--fsize=0:'])).ok).toBe(true);
  await page.getByRole('button', { name: 'Ann Lee' }).click();
  await clickAway(page.getByRole('menuitem', { name: 'Sign out' }));
  await (await signIn()).getByText('You have been signed out.').waitFor();
  expect(await cookieFiles()).toEqual([]);
});
