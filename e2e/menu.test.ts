// The menus, used with real clicks and keys, in the app's windows and over a server's page.
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { startStandIn, type StandIn } from '../dev/server/stand-in.js';
import { prepareSignedIn } from '../dev/sessions.js';
import { run } from '../src/system/run.js';
import { clickAway, TestApp, titleOf, until } from '../dev/test-app.js';

/**
 * One server for all tests of this file, but an app for each test.
 */
let server: StandIn;
let app: TestApp;
beforeAll(async () => {
  server = await startStandIn({ kind: 'desktop' });
});
afterAll(() => server.close());
beforeEach(async () => {
  // This only prepares the app. Each test starts it with `restart`, so a test can first put a
  // session into the data folder.
  app = await TestApp.prepare({
    env: { QV_DEFAULT_SERVER_URL: server.url, QV_LIVE_SERVER_URL: server.url, LANG: 'en_US.UTF-8' },
  });
  // Vitest calls a function that `beforeEach` returns once the test is over, also when it has
  // failed.
  return () => app.stop();
});

/**
 * Without `exact`, Playwright also accepts a part of the name in any case: "Copy Image" would
 * match "Copy Image Address" as well.
 */
const item = (page: Page, name: string) => page.getByRole('menuitem', { name, exact: true });
/**
 * This does not wait for anything, so wait for an item of the menu first. It collects the items of
 * every menu that is open, submenus included.
 */
const labels = (page: Page) => page.getByRole('menuitem').locator('.label').allTextContents();
const gone = (page: Page) => page.locator('qv-menu').waitFor({ state: 'detached' });
/**
 * Keys from xdotool go to whatever has the focus, so tests wait for this before they type.
 */
const focusInside = (page: Page) => until('the focus', () => page.evaluate(() => document.hasFocus()));
/**
 * Asks the system's clipboard, and so sees what another program would get. The type `TARGETS`
 * lists the formats on offer instead of the content.
 */
const clipboard = async (type = 'UTF8_STRING') =>
  (await run('xclip', ['-o', '-selection', 'clipboard', '-t', type], { env: app.env })).stdout;

/** Opens a server's page in a window of its own. `click` takes a point in the page and a mouse button. */
async function openServerPage() {
  await app.restart();
  const signIn = await app.page('/signin.html');
  await signIn.getByText(new URL(server.url).host).waitFor();
  await clickAway(signIn.getByRole('button', { name: 'Trouble signing in?' }));
  // One window, two pages: the frame draws the bar and the menus, and the server's page lies over
  // its `qv-view`. That is why menu items are looked up in `frame`, even after a click in `page`.
  const [frame, page] = [await app.page('/server.html'), await app.page(`${server.url}/login`)];
  await focusInside(page);
  const corner = await page.evaluate(() => [screenX, screenY]);
  // The window's border on one side, taken to be as wide at the top as at the left.
  const top = await frame.evaluate(() => (outerWidth - innerWidth) / 2);
  const bar = (await frame.locator('qv-view').boundingBox())!.y;
  // From a point in the page to one on the screen. With the window at (100, 50), a border of 1 and
  // a bar of 40, the point (10, 10) becomes (111, 101).
  const onScreen = (x: number, y: number) => [corner[0]! + top + x, corner[1]! + top + bar + y] as const;
  await app.pointAt(page, ...onScreen(10, 10));
  const click = async (x: number, y: number, button: 1 | 3 = 1) => {
    if (button === 3) await app.pointAt(page, ...onScreen(x, y)); // while the last menu is open, a click would only close it
    // Moving and clicking in one call keeps the two together. These are events of the window
    // system, unlike Playwright's own clicks, which are handed straight to a page.
    await app.xdotool('mousemove', ...onScreen(x, y), 'click', button);
  };
  return { frame, page, click };
}

test('the context menu corrects words, edits, and offers actions for what is under the pointer', async () => {
  const { frame, page, click } = await openServerPage();
  await page.evaluate(async () => {
    const text = document.createElement('textarea');
    text.value = 'This is teh text';
    // Fixed places and sizes make the points below predictable. Eight characters of about 12 px
    // stand before "teh", so it spans roughly 96 to 132, and x = 110 is inside it.
    text.style.cssText = 'position:fixed;left:0;top:0;width:300px;height:60px;font:20px/20px monospace;border:0;padding:0';
    const link = document.createElement('a');
    link.href = 'https://example.com/a';
    link.style.cssText = 'position:fixed;left:0;top:100px';
    // Covers 0 to 64 across and 100 to 164 down, so (30, 130) hits the image and the link around
    // it, and (600, 130) misses both.
    const image = new Image(64, 64);
    image.src = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"/>')}`;
    link.append(image);
    document.body.append(text, link);
    // Otherwise the right click could come before the image has loaded.
    await image.decode();
  });
  const text = () => page.evaluate(() => document.querySelector('textarea')!.value);

  await click(110, 10, 3); // in "teh"
  await item(frame, 'the').waitFor();
  const [menu, view] = [await frame.locator('qv-menu [role=menu]').boundingBox(), await frame.locator('qv-view').boundingBox()];
  // The click was in the page, but the menu is measured in the frame. Without the view's own
  // offset, its corner must be exactly the point of the click.
  expect([menu!.x - view!.x, menu!.y - view!.y]).toEqual([110, 10]);
  await item(frame, 'the').click();
  await until('the right word', async () => (await text()) === 'This is the text');
  await click(110, 10, 3);
  await item(frame, 'Undo').click();
  await until('the old word', async () => (await text()) === 'This is teh text');
  await click(110, 10, 3);
  await item(frame, 'Add to Dictionary').click();
  // The new word may take a moment to count, so each try opens a fresh menu. It closes that menu
  // again before it returns, or the next try would start with one open.
  await until('the word to be known', async () => {
    await click(110, 10, 3);
    await item(frame, 'Undo').waitFor();
    // Suggestions and "Add to Dictionary" come before "Undo". Once "Undo" is first, the word is no
    // longer taken for a mistake.
    const known = (await labels(frame))[0] === 'Undo';
    await app.xdotool('key', 'Escape');
    await gone(frame);
    return known;
  });

  // With keys alone: the first press selects the first item that can be chosen.
  await click(110, 10, 3);
  await item(frame, 'Select All').waitFor();
  await focusInside(frame);
  // A single press of Up has to land on "Select All", as no other item would leave the whole text
  // selected.
  await app.xdotool('key', 'Up', 'Return');
  await until('the selection', () => page.evaluate(() => String(getSelection()) === 'This is teh text'));
  // This click falls on the selected text and keeps the selection, so "Cut" empties the field.
  // "Paste" then needs what "Cut" has put on the clipboard.
  await click(110, 10, 3);
  await item(frame, 'Cut').click();
  await until('the cut text', async () => (await text()) === '');
  await click(110, 10, 3);
  await item(frame, 'Paste').click();
  await until('the pasted text', async () => (await text()) === 'This is teh text');

  await click(30, 130, 3);
  await item(frame, 'Copy Image').waitFor();
  // The image is inside a link, so the items for both appear, those of the link first.
  expect(await labels(frame)).toEqual(['Open Link in Browser', 'Copy Link Address', 'Copy Image', 'Copy Image Address']);
  await item(frame, 'Copy Image').click();
  // The source is an SVG, but other programs are offered a PNG.
  await until('the image', async () => (await clipboard('TARGETS')).includes('image/png'));
  await click(30, 130, 3);
  await item(frame, 'Open Link in Browser').click();
  await until('the browser', async () => (await app.asked('xdg-open')).includes('https://example.com/a'));

  // A click beside the menu only closes it. On plain text there is no menu.
  await click(30, 130, 3);
  await item(frame, 'Copy Image').waitFor();
  await click(600, 130);
  await gone(frame);
  await focusInside(page);
});

test('fields of our own pages have that menu too, and everything else on them has none', async () => {
  await app.restart();
  const page = await app.page('/signin.html');
  await page.getByRole('button', { name: 'Change' }).click();
  const field = page.getByLabel('Server address');
  await field.fill('quorvel.test');
  await field.selectText();
  await field.click({ button: 'right' });
  await item(page, 'Cut').click();
  await until('the cut text', async () => (await field.inputValue()) === '');
  await field.click({ button: 'right' });
  await item(page, 'Paste').click();
  await until('the pasted text', async () => (await field.inputValue()) === 'quorvel.test');

  // Added last and on the window, this listener runs after the page's own handlers and sees
  // whether they have cancelled the event. The title carries the result out to the test.
  await page.evaluate(() => addEventListener('contextmenu', e => (document.title = `used: ${e.defaultPrevented}`)));
  await page.getByRole('heading').click({ button: 'right' });
  await until('the click', async () => (await titleOf(page)) === 'used: true'); // or the browser would show its own menu
  expect(await page.locator('qv-menu').count()).toBe(0);
});

test("every window has the app's menu, for mouse and keyboard, even while the focus is in a page", async () => {
  const { frame, page, click } = await openServerPage();
  const field = page.locator('[name=email]');
  // Gives "Copy" something to copy, which must still be selected after the focus has moved to the
  // menu.
  await field.evaluate((field: HTMLInputElement) => field.select());
  await app.xdotool('key', 'F10');
  await item(frame, 'File').waitFor();
  await focusInside(frame);
  // A letter goes to the next item that begins with it, so the second "c" moves on from Cut to
  // Copy.
  await app.xdotool('key', 'e', 'Right', 'c', 'c', 'Return'); // Edit, Cut, Copy
  await until('the copied text', async () => (await clipboard()) === 'ann.lee@quorvel.test');
  await focusInside(page);
  // Alt alone opens the menu, and pressed again closes it.
  await app.xdotool('key', 'alt');
  await item(frame, 'File').waitFor();
  await app.xdotool('key', 'alt');
  await item(frame, 'File').waitFor({ state: 'detached' });
  await click(10, 10);

  // Any page other than a login page would end the sign-in, and with it both windows.
  server.fail({ path: '/popup' }, { redirect: '/login?popup' });
  // `void` drops the window that `open` returns, which `evaluate` would otherwise try to send back
  // to the test.
  await page.evaluate(() => void open('/popup'));
  const popup = await app.page(`${server.url}/login?popup`);
  await focusInside(popup);
  await app.xdotool('key', 'F10');
  // The pop-up's own frame is not at hand here, so the pop-up's loss of the focus has to show that
  // the menu has it.
  await until('the menu to have the focus', () => popup.evaluate(() => !document.hasFocus()));
  await app.xdotool('key', 'w', 'Right', 'c', 'Return'); // Window, Close
  await until('the pop-up to close', async () => (await app.windows()).length === 1);
  await page.bringToFront();

  // Reload reloads the server's page, and not the frame around it.
  await field.fill('changed');
  await app.xdotool('key', 'ctrl+r');
  // The typed text exists only in the loaded page. It would survive a reload of the frame alone.
  await until('the page anew', async () => (await field.inputValue()) !== 'changed');

  // Zooming applies to the frame and its page, whichever has the focus.
  const widths = () => Promise.all([frame, page].map(each => each.evaluate(() => innerWidth)));
  // The frame's width before any zoom, to compare with later.
  const [whole] = await widths();
  await app.xdotool('key', 'F10');
  await item(frame, 'View').waitFor();
  await focusInside(frame);
  await app.xdotool('key', 'v', 'Right', 'z', 'Return'); // View, Zoom In
  // Zooming in leaves the window as it is but makes each CSS pixel larger: 1000 px at a zoom of
  // 1.2 become about 833. Both pages must have shrunk.
  await until('the larger page', async () => (await widths()).every(width => width < whole!));
  await frame.getByRole('button', { name: 'Quorvel' }).click();
  await item(frame, 'View').click();
  await item(frame, 'Actual Size').click();
  await until('the actual size', async () => (await widths())[0] === whole);

  await frame.getByRole('button', { name: 'Quorvel' }).click();
  await item(frame, 'File').click();
  await item(frame, 'Change Server...').click();
  const signIn = await app.page('/signin.html');
  await until('the server field', () => signIn.evaluate(() => document.activeElement?.id === 'server'));
});

test("the workbench's menu shows which options are on, and quits", async () => {
  await prepareSignedIn(app.dataDir, server.url);
  await app.restart();
  const page = await app.page('/index.html');
  // A separate locator, because the role `menuitem` in `item` does not include items with a check
  // mark. It is evaluated at each use, so it may be made before the menu exists.
  const track = page.getByRole('menuitemcheckbox', { name: 'Track AI Agent Sessions' });
  const open = async (menu: string) => {
    await page.getByRole('button', { name: 'Quorvel menu' }).click();
    await item(page, menu).hover();
  };
  await open('File');
  expect(await track.getAttribute('aria-checked')).toBe('false');
  await track.click();
  await until('the setting', () => page.evaluate(async () => (await window.qv.settings()).agentTracking));
  // Changed behind the menu's back: when opened again, the menu must show the current setting and
  // not what was last clicked.
  await page.evaluate(() => window.qv.setAgentTracking(false));
  await open('File');
  expect(await track.getAttribute('aria-checked')).toBe('false');
  await app.xdotool('key', 'Escape');

  // The menu has to stay within reach when the sidebar is hidden.
  await page.getByRole('button', { name: 'Hide sidebar' }).click();
  await open('Help');
  await item(page, 'About Quorvel').waitFor();
  // The items of the main menu are in the list too, so only the last three are compared, which are
  // those of the open submenu.
  expect((await labels(page)).slice(-3)).toEqual(['Quorvel Help Center', 'Check for Updates...', 'About Quorvel']);
  await item(page, 'About Quorvel').click();
  await until('the box', async () => (await app.asked('zenity')).includes('Version 1.0.0'));

  await app.xdotool('key', 'ctrl+q');
  // The exit code: the app has to end in good order and not by a crash.
  expect(await app.ended()).toBe(0);
});
