// With real keys and a real mouse, as playwright's never reach the browser around the page.
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Locator } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PDF_FRAME_ORIGIN } from '../src/contract/view.js';
import { titleOf, until } from '../dev/test-app.js';
import { TestPlatform } from '../dev/test-platform.js';

let app: TestPlatform;
let server: Server;
let site: string;
beforeAll(async () => {
  // The same page is served for any path. Its script adds keys to the title, and the large field
  // at the top gives the mouse an easy target.
  server = createServer((_, response) => {
    response.setHeader('Content-Type', 'text/html');
    response.end(
      '<title>Inside</title><body style="margin:0"><input style="width:90%;height:100px" value="inner"><script>addEventListener("keydown", e => (document.title += e.key))</script>',
    );
  });
  // Port 0 lets the system pick a free one, so the address can be put together only after the
  // server listens.
  await new Promise<void>(r => server.listen(0, '127.0.0.1', r));
  site = `http://localhost:${(server.address() as AddressInfo).port}/`;
  app = await TestPlatform.start();
  await app.run(async platform => {
    await platform.windows.open({
      page: '/index.html',
      bounds: { x: 0, y: 0, width: 800, height: 600 },
      // The view may navigate anywhere but open no window, so a new target in these tests does not
      // come from this guard.
      attach: ({ partition }) => ({ partition, guard: { navigate: () => true, open: () => null } }),
    });
  });
  const page = await app.page('/index.html');
  await page.evaluate(src => {
    const view = document.createElement('qv-view');
    view.setAttribute('partition', 'persist:test');
    view.setAttribute('src', src);
    // The listener is added before the view is attached, so the event cannot be missed.
    const ready = new Promise(loaded => view.addEventListener('ready', loaded));
    document.querySelector('main')!.append(view);
    return ready.then(() => {}); // until then the view's target has another address
  }, site);
});
afterAll(async () => {
  await app?.stop();
  server?.close();
});

const SHORTCUTS = [
  'w',
  't',
  'n',
  'h',
  'j',
  'p',
  'u',
  'f',
  'd',
  'o',
  's',
  'shift+n',
  'shift+w',
  'shift+t',
  'shift+o',
  'shift+Delete',
];

/** Everything that the browser shows. */
async function targets(): Promise<string[]> {
  const page = await app.page('/index.html');
  const session = await page.context().browser()!.newBrowserCDPSession();
  const { targetInfos } = await session.send('Target.getTargets');
  await session.detach();
  // Sorted, as the order of the targets may change between two calls although nothing was opened
  // or closed.
  return targetInfos.map(t => `${t.type} ${t.url}`).sort();
}

/** Keys are handled in order, so once the letter has arrived, the browser has handled all keys before it. */
async function typeLetter(field: Locator): Promise<void> {
  const before = (await field.inputValue()).length;
  // End drops a selection first. Otherwise the letter could replace selected text, and the value
  // would get shorter instead of longer.
  await app.xdotool('key', 'End', 'z');
  await until('the letter', async () => (await field.inputValue()).length > before);
}

test.each([
  ['our page', '/index.html'],
  ['an embedded page', 'site'],
])('the browser itself does nothing with a key in %s', async (_, where) => {
  const page = await app.page(where === 'site' ? site : where);
  const field = page.locator('input');
  // The mouse works with places in the outer page, so for the embedded page the box of the view
  // around it is measured, not that of the field inside.
  const box = (await (await app.page('/index.html')).locator(where === 'site' ? 'qv-view' : 'input').boundingBox())!;
  await app.pointAt(page, box.x + 30, box.y + 10);
  await app.xdotool('click', 1);
  // The field can be the active element of a page that does not have the focus itself, so both are
  // checked before real keys are sent.
  await until('the focus', () => field.evaluate(f => f === document.activeElement && document.hasFocus()));
  const before = await targets();
  for (const key of [...SHORTCUTS.map(k => `ctrl+${k}`), 'alt+Left', 'F1', 'F3', 'F5', 'F7', 'F12', 'shift+Escape']) {
    await app.xdotool('key', key);
    await typeLetter(field);
    // A tab, a window or another address that the key brought about would change this list. The
    // key is passed along so that a failure names it.
    expect(await targets(), key).toEqual(before);
  }
  // editing still works
  await app.xdotool('key', 'ctrl+a', 'ctrl+c', 'End', 'ctrl+v');
  // Copying the whole text and pasting it at its end doubles it: "innerz" becomes "innerzinnerz",
  // which the pattern recognises as the same part twice.
  await until('the pasted text', async () => /^(.+)\1$/.test(await field.inputValue()));
});

test('a page that stops a key without using it does not disable the shortcut', async () => {
  const page = await app.page(site);
  // Stopping the event keeps it from listeners further out, but does not prevent its default
  // action, so the browser may still act on the key.
  await page.evaluate(() => document.querySelector('input')!.addEventListener('keydown', e => e.stopPropagation()));
  const box = (await (await app.page('/index.html')).locator('qv-view').boundingBox())!;
  await app.xdotool('mousemove', box.x + 30, box.y + 10, 'click', 1);
  const before = await targets();
  await app.xdotool('key', 'ctrl+t', 'ctrl+w');
  await typeLetter(page.locator('input'));
  expect(await targets()).toEqual(before);
});

test("the browser's own keys for reloading do what our menu does", async () => {
  await app.run((p, log) => {
    p.windows.menu = () => [{ label: 'Reload', keys: 'Ctrl+R', click: () => log.push('asked') }];
  });
  const page = await app.page('/index.html');
  await page.evaluate(() => (document.title = 'Kept')); // a page that is loaded again has its own title again
  await app.xdotool('key', 'XF86Reload');
  await until('the question', () => app.run((_, log) => log.includes('asked')));
  expect(await titleOf(page)).toBe('Kept');
  // The wait for the load is set up before the reload is asked for, or a quick load could be over
  // before anyone listens.
  await Promise.all([page.waitForEvent('load'), app.run(p => p.windows.all()[0]!.reload())]);
  expect(await titleOf(page)).toBe('Platform');
});

/** A page that is one large link. */
const PDF = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 300]/Annots[4 0 R]>>endobj
4 0 obj<</Type/Annot/Subtype/Link/Rect[0 0 300 300]/A<</S/URI/URI(http://127.0.0.1:9/help)>>>>endobj
trailer<</Root 1 0 R>>`;

test.each([
  ['a frame', `<a style="font-size:80px" target="_blank" href="http://127.0.0.1:9/help">Help</a>`],
  ['a PDF', PDF],
])('a link in %s replaces neither our page nor a window of the browser', async (_, content) => {
  const page = await app.page('/index.html');
  await app.run((p, log) => {
    // Earlier tests and cases have left entries in the log, which would be taken for the address
    // of a link.
    log.length = 0;
    p.windows.all()[0]!.onLink(url => log.push(url));
  });
  await page.evaluate(
    async ([content, pdfOrigin]) => {
      const isPdf = content!.startsWith('%PDF');
      const frame = document.createElement('iframe');
      // The HTML is loaded from an address made for it. A PDF is instead sent as a message, once
      // the frame that shows it has loaded and can receive it.
      frame.src = isPdf ? pdfOrigin! : URL.createObjectURL(new Blob([content!], { type: 'text/html' }));
      const loaded = new Promise(resolve => frame.addEventListener('load', resolve, { once: true }));
      document.querySelector('main')!.replaceChildren(frame);
      await loaded;
      if (isPdf) frame.contentWindow!.postMessage(content, pdfOrigin!);
    },
    [content, PDF_FRAME_ORIGIN],
  );
  const { x, y } = (await page.locator('iframe').boundingBox())!;
  // Button 1 is the left one and 2 the middle one, with which browsers open a link in a new tab.
  for (const button of [1, 2]) {
    // A PDF does not report when it can be clicked.
    const address = await until('the address', async () => {
      await app.xdotool('mousemove', x + 50, y + 50, 'click', button);
      // Without an answer in five seconds this gives null, so the outer wait clicks again. Taking
      // the address out of the log keeps the next button from finding it there.
      return until('an answer', () => app.run((_, log) => log.pop()), 5000).catch(() => null);
    });
    expect(address).toBe('http://127.0.0.1:9/help');
    // The browser may show a window for the link for a moment, so the test waits until no target
    // has its address.
    await until('the window to go', async () => !String(await targets()).includes(address as string));
  }
  expect(await titleOf(page)).toBe('Platform');
});
