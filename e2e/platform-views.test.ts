// Embedded pages: what their guard is asked, and what the main process can and cannot do with them.
import { existsSync } from 'node:fs';
import { readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { ViewElement } from '../src/contract/view.js';
import { OPEN_TO_PAGES } from '../dev/pages.js';
import { run } from '../src/system/run.js';
import { until } from '../dev/test-app.js';
import { TestPlatform } from '../dev/test-platform.js';

/**
 * One app and one server last for the whole file, and views are numbered in order of creation.
 * Several tests rely on that and expect the next view at `id + 1`, so nothing else may open a view
 * in between.
 */
let app: TestPlatform;
let server: Server;
let site: string;
const requests: IncomingMessage[] = [];
/** Answers the request that the server holds back. */
let held: (() => void) | undefined;

/**
 * The ids double as global names in the page, so scripts can say `next.click()` and
 * `part.click()`; `new` is a reserved word, and that link has to be looked up by its id. A path
 * that is not listed here gets itself as the title.
 */
const PAGES: Record<string, string> = {
  '/': '<title>Start</title><a id="next" href="/next">Next</a><a id="new" target="_blank" href="https://example.com/new">New</a>',
  '/next': '<title>Next</title><a id="part" href="#part">Part</a>',
  '/frame': '<title>Frame</title><iframe src="/next"></iframe>',
  '/asks': '<script>confirm("Sure?")</script>',
  '/slow': '<title>Slow</title><img src="/slow.png">',
};

beforeAll(async () => {
  server = createServer((request, response) => {
    requests.push(request);
    const path = request.url!;
    // Takes one `/to` off per step: `/to/to/next` leads to `/to/next` and that to `/next`, so a
    // test chooses its number of redirects by the address.
    if (path.startsWith('/to')) return void response.writeHead(302, { Location: path.slice(3) }).end();
    if (path === '/slow.png') return void setTimeout(() => response.end(), 300);
    // Keeps the answer back until the test calls `held`; the cookie in it then arrives later than
    // whatever the test did meanwhile.
    if (path === '/held') return void (held = () => response.writeHead(200, { 'Set-Cookie': 'session=renewed' }).end());
    // The present request is in the list already, so a count of 1 means the first.
    if (path === '/silent/popup' && requests.filter(({ url }) => url === path).length === 1) return; // only the second try gets an answer
    // HttpOnly hides this cookie from `document.cookie`, but not from the cookie store.
    if (path === '/cookie') response.setHeader('Set-Cookie', 'from=server; Path=/; HttpOnly');
    if (path === '/file') {
      response.setHeader('Content-Disposition', 'attachment; filename="page.txt"');
      return void response.end('from the page');
    }
    response.setHeader('Content-Type', 'text/html');
    response.end(PAGES[path] ?? `<title>${path}</title>`);
  });
  await new Promise<void>(r => server.listen(0, '127.0.0.1', r));
  site = `http://localhost:${(server.address() as AddressInfo).port}`;
  // The fake device lets pages ask for camera and microphone on a machine that has neither.
  app = await TestPlatform.start({ env: { QV_BROWSER_ARGS: `${OPEN_TO_PAGES} --use-fake-device-for-media-stream` } });
  await app.run(async (p, log) => {
    await p.windows.open({
      page: '/index.html',
      bounds: { x: 0, y: 0, width: 800, height: 700 },
      attach({ partition, url }) {
        log.push(`attach ${partition} ${url}`);
        // A null instead of settings refuses the element; its address must then not be requested.
        if (partition === 'refused') return null;
        return {
          partition,
          globals: { qvDesktop: { isDesktop: true } },
          popupGlobals: { popupOf: [partition] },
          attached: view => void view.onDestroyed(() => log.push('destroyed')),
          guard: {
            navigate(url, how) {
              log.push(`${how} ${url}`);
              // `/to/forbidden` ends in the forbidden word but passes because of `/to/`; the
              // redirect to `/forbidden` that follows is refused. One address thus tries out both
              // moments.
              return !url.endsWith('/forbidden') || url.includes('/to/');
            },
            // Addresses ending in `/popup` or `/to/forbidden` get a window with this page; `/pop`
            // or another site gets null and no window.
            open: url => (log.push(`open ${url}`), /\/(popup|to\/forbidden)$/.test(url) ? '/index.html' : null),
            permission: name => name !== 'notifications' && partition === 'persist:test',
          },
        };
      },
    });
  });
});
// The app goes first, so its browser no longer holds connections when the server closes. The
// question marks cover a `beforeAll` that failed halfway.
afterAll(async () => {
  await app?.stop();
  server?.close();
});

/** Everything that the guard was asked since the last call. */
const heard = () => app.run((_, log) => log.splice(0) as string[]);

/** Shows one element in the page, and returns its id once it has loaded. */
async function show(url: string, partition = 'persist:test'): Promise<number> {
  const page = await app.page('/index.html');
  return page.evaluate(
    async ([url, partition]) => {
      // The events are kept on the element itself, where `events` below picks them up in a later
      // call.
      const view = Object.assign(document.createElement('qv-view'), { events: [] as unknown[] });
      for (const type of ['attached', 'navigated', 'ready', 'failed'])
        view.addEventListener(type, e => view.events.push([type, (e as CustomEvent).detail]));
      view.setAttribute('src', url!);
      view.setAttribute('partition', partition!);
      // Idle is not enough: a `state` that comes before anything has loaded has to be ignored, so
      // there must be more than one event, `attached` and at least one that tells of the load.
      const settled = new Promise(r => {
        view.addEventListener(
          'state',
          e => !(e as CustomEvent<{ loading: boolean }>).detail.loading && view.events.length > 1 && r(0),
        );
      });
      // Takes the place of the view of the test before, whose page goes with it.
      document.querySelector('main')!.replaceChildren(view);
      await settled;
      return (view as unknown as { viewId: number }).viewId;
    },
    [url, partition],
  );
}
const events = async () =>
  (await app.page('/index.html')).evaluate(() =>
    (document.querySelector('qv-view') as unknown as { events: unknown[] }).events.splice(0),
  );
// Clears what the last test left, but not what `show` causes in this one; tests that care call
// `heard` once more after it.
beforeEach(async () => void (await heard()));

test('the guard is asked about what the page starts and every redirect, and never about what the app starts', async () => {
  const id = await show(`${site}/to/to/next`);
  expect(await heard()).toEqual([`attach persist:test ${site}/to/to/next`, `redirect ${site}/to/next`, `redirect ${site}/next`]);
  // The function runs in the app's process and cannot see variables from here, so `id` and `code`
  // travel as arguments.
  const run = (code: string) => app.run((p, _, id, code) => p.views.get(id)!.run(code), id, code);
  const stopped = () => app.run((p, _, id) => new Promise<void>(r => p.views.get(id)!.onStopped(r)), id);

  // in the page, in a frame and by the app: not asked
  await run('part.click()');
  // The history goes to `/frame`, to `/`, back to `/frame` and on to `/`, which is reloaded. The
  // page with the `next` link is therefore in place for the click below, and the one entry in the
  // log is the title that the test wrote itself.
  await app.run(
    async (p, log, id, site) => {
      const view = p.views.get(id)!;
      await view.load(`${site}/frame`);
      await view.load(`${site}/`);
      log.push(view.title);
      await view.go(-1);
      await view.go(1);
      await view.reload();
    },
    id,
    site,
  );
  expect(await heard()).toEqual(['Start']);

  // `stopped` is called first, so its listener is on the way before the click can start the load.
  await Promise.all([stopped(), run('next.click()')]);
  expect(await heard()).toEqual([`page ${site}/next`]);
  const asked = async (address: string, ...questions: string[]) => {
    await run(`location.href = "${address}"`);
    const seen: string[] = [];
    // `push` returns the new length, so the questions add up over several tries.
    await until('the questions', async () => seen.push(...(await heard())) >= questions.length);
    expect(seen).toEqual(questions);
  };
  await asked('/forbidden', `page ${site}/forbidden`);
  await asked('/to/forbidden', `page ${site}/to/forbidden`, `redirect ${site}/forbidden`);
  // The guard answers yes to this address and the next, and still the page stays: no document
  // comes of them, as the title and address below show.
  await asked('mailto:a@b.c', 'page mailto:a@b.c');
  await asked('quorvel://agent/start', 'page quorvel://agent/start');
  expect(await run('document.title')).toBe('Next');
  expect(requests.some(r => r.url === '/forbidden')).toBe(false);
  expect(await app.run((p, _, id) => p.views.get(id)!.url, id)).toBe(`${site}/next`);
});

test('the element reports every load, and throws before it is attached', async () => {
  await show(`${site}/`);
  const seen = (await events()).map(e => JSON.stringify(e));
  expect(seen).toEqual([
    expect.stringMatching(/"attached",{"id":\d+}/),
    `["navigated",{"url":"${site}/","inPage":false}]`,
    '["ready",null]',
  ]);
  const page = await app.page('/index.html');
  const thrown = await page.evaluate(() => {
    const view = document.createElement('qv-view') as ViewElement;
    const calls = [async () => view.canGo(1), async () => view.run('1'), async () => view.viewId];
    return Promise.all(calls.map(f => f().catch((e: Error) => e.message)));
  });
  expect(new Set(thrown)).toEqual(new Set(['The view is not attached yet.']));

  await page.evaluate(
    site => (document.querySelector('qv-view') as unknown as { load(u: string): Promise<void> }).load(`${site}/next`),
    site,
  );
  await page.evaluate(() =>
    (document.querySelector('qv-view') as unknown as { run(x: string): Promise<void> }).run('part.click()'),
  );
  await until('the step within the page', async () =>
    JSON.stringify(await events()).includes(`{"url":"${site}/next#part","inPage":true}`),
  );

  // aborted by a newer load, and an outage
  const unused = createServer().listen(0, '127.0.0.1');
  await new Promise(r => unused.once('listening', r));
  // A port that was free a moment ago and is closed again refuses connections.
  const closed = (unused.address() as AddressInfo).port;
  await new Promise(r => unused.close(r));
  const failures = await page.evaluate(
    async ([site, closed]) => {
      const view = document.querySelector('qv-view') as unknown as { load(u: string): Promise<void> };
      // `/slow` waits 300 ms for its picture, so the second load can overtake the first and abort
      // it. Both outcomes are turned into text, so neither can become an unhandled rejection; the
      // first is not compared.
      const first = view.load(`${site}/slow`).then(
        () => 'loaded',
        (e: Error) => e.message,
      );
      const second = view.load(`http://localhost:${closed}/#part`).then(
        () => 'loaded',
        (e: Error) => e.message,
      );
      return Promise.all([first, second]);
    },
    [site, closed],
  );
  expect(failures[1]).toMatch(/ERR_CONNECTION_REFUSED$/);
  const failed: { aborted: boolean }[] = [];
  await until('the event of the outage', async () => {
    // `events` empties the list, so failures are collected over the tries until the last one is no
    // abort.
    for (const [type, detail] of (await events()) as [string, { aborted: boolean }][]) if (type === 'failed') failed.push(detail);
    return failed.at(-1)?.aborted === false;
  });
  expect(failed.at(-1)).toMatchObject({
    name: 'ERR_CONNECTION_REFUSED',
    aborted: false,
    mainFrame: true,
    url: `http://localhost:${closed}/#part`, // a reload asks for it
  });
  expect(failed.slice(0, -1).every(f => f.aborted)).toBe(true);
});

test("scripts run in the page itself, and return values or the page's own errors", async () => {
  const id = await show(`${site}/`);
  // Packs the outcome into an object, so that a failed script is a result to compare and does not
  // reject here. An undefined value compares equal to `{}`.
  const run = (code: string) =>
    app.run(
      (p, _, id, code) =>
        p.views
          .get(id)!
          .run(code)
          .then(
            value => ({ value }),
            (e: Error) => ({ error: e.message }),
          ),
      id,
      code,
    );
  expect(await run('navigator.userActivation.isActive')).toEqual({ value: false });
  const page = await app.page(`${site}/`);
  // Set in the page's own world of scripts; `run` can see it just because it works in the same
  // one.
  await page.evaluate(() => Object.assign(window, { own: { deep: [1, 'two'] } }));
  expect(await run('own')).toEqual({ value: { deep: [1, 'two'] } });
  expect(await run('new Promise(r => setTimeout(r, 50, document.title))')).toEqual({ value: 'Start' });
  expect(await run('void 0')).toEqual({});
  expect(await run('nothing.here')).toEqual({ error: 'ReferenceError: nothing is not defined' });
  expect(await run('Promise.reject(new Error("no luck"))')).toEqual({ error: 'Error: no luck' });
  expect(await run('[qvDesktop.isDesktop, Object.isFrozen(qvDesktop), typeof qv, typeof qvPost, typeof qvTell]')).toEqual({
    value: [true, true, 'undefined', 'undefined', 'undefined'],
  });
});

test('a screenshot shows what is in sight, at the wanted width; a hidden page has none', async () => {
  const id = await show(`${site}/`);
  const capture = () =>
    app.run(async (p, _, id) => {
      const shot = await p.views.get(id)!.capture({ maxWidth: 400 });
      // Bytes 1 to 3 of a PNG file spell its name; these letters are enough to tell the format.
      return shot && { width: shot.width, height: shot.height, png: Buffer.from(shot.png).toString('latin1', 1, 4) };
    }, id);
  const box = (await (await app.page('/index.html')).locator('qv-view').boundingBox())!;
  const shot = await capture();
  expect(shot).toMatchObject({ width: 400, png: 'PNG' });
  // The height must follow the width: a box of 800 by 600 gives 400 by 300, with less than two
  // pixels for rounding.
  expect(Math.abs(shot!.height - (box.height / box.width) * 400)).toBeLessThan(2);
  await (await app.page('/index.html')).evaluate(() => (document.querySelector('main')!.hidden = true));
  expect(await capture()).toBe(null);
  // A hidden page has no picture, but its timers and scripts go on.
  expect(await app.run((p, _, id) => p.views.get(id)!.run('new Promise(r => setTimeout(r, 20, "alive"))'), id)).toBe('alive');
  await (await app.page('/index.html')).evaluate(() => (document.querySelector('main')!.hidden = false));
});

test('the guard is asked for each new window with its address, once per click, and none opens', async () => {
  const id = await show(`${site}/`);
  await heard();
  const run = (code: string) => app.run((p, _, id, code) => p.views.get(id)!.run(code, { gesture: true }), id, code);
  // Each is closed when it is refused, so none can be mistaken for what the next click opens.
  const three = 'const three = [1, 2, 3].map(n => open("https://example.com/" + n));';
  const refused = 'new Promise(done => setInterval(() => three.every(opened => !opened || opened.closed) && done(), 20))';
  for (const [code, address] of [
    ['document.getElementById("new").click()', 'https://example.com/new'],
    ['void open("/pop", "_blank", "noopener")', `${site}/pop`],
    [three + refused, 'https://example.com/1'],
    ['void open("https://example.com/last")', 'https://example.com/last'],
  ] as const) {
    await run(code);
    // Questions are joined, so a second one for the same click would show up in the text and fail
    // the comparison: three calls of `open`, one question.
    expect(await until('the question', async () => (await heard()).join(', '))).toBe(`open ${address}`);
  }
  expect(await app.run(p => p.windows.all().length)).toBe(1);
});

test('a pop-up that the guard allows has its own window, guard and globals', async () => {
  const id = await show(`${site}/`);
  const run = (id: number, code: string) => app.run((p, _, id, code) => p.views.get(id)!.run(code, { gesture: true }), id, code);
  await heard();
  await run(id, 'void open("/to/popup", "_blank", "width=500,height=400")');
  // While the window is still opening there is no view with this number, hence the question mark.
  await until('its page', async () => (await app.run((p, _, id) => p.views.get(id)?.url, id + 1)) === `${site}/popup`);
  // The pop-up gets `popupGlobals` in place of `globals`, and no way back to the page that opened
  // it.
  expect(await run(id + 1, '[popupOf[0], typeof qvDesktop, opener]')).toEqual(['persist:test', 'undefined', null]);
  const asked: string[] = [];
  await until('both questions', async () => asked.push(...(await heard())) === 2);
  expect(asked).toEqual([`open ${site}/to/popup`, `redirect ${site}/popup`]);
  await run(id + 1, 'location.href = "/forbidden"');
  await until('the question', async () => (await heard()).includes(`page ${site}/forbidden`));
  expect(await app.run(p => p.windows.all().length)).toBe(2);
  await run(id + 1, 'window.close()').catch(() => {}); // it may be gone before it answers
  await until('its end', async () => (await app.run(p => p.windows.all().length)) === 1);

  // A window that the server redirects elsewhere is checked before anything loads there, and is closed.
  await run(id, 'void open("/to/forbidden")');
  await until('the question', async () => (await heard()).includes(`redirect ${site}/forbidden`));
  await until('its end', async () => (await app.run(p => p.windows.all().length)) === 1);
  // `/to/forbidden` did reach the server; its target must not.
  expect(requests.filter(r => r.url!.endsWith('/forbidden')).map(r => r.url)).not.toContain('/forbidden');
});

test('a pop-up whose server does not answer stays open when it is reloaded', async () => {
  const id = await show(`${site}/`);
  const run = (id: number, code: string) => app.run((p, _, id, code) => p.views.get(id)!.run(code, { gesture: true }), id, code);
  await run(id, 'void open("/silent/popup")');
  await until('its request', async () => requests.some(({ url }) => url === '/silent/popup'));
  // The first request hangs; the reload is the second and gets the answer, titled with the path.
  await app.run((p, _, id) => p.views.get(id)!.reload(), id + 1);
  expect(await run(id + 1, 'document.title')).toBe('/silent/popup');
  await run(id + 1, 'window.close()').catch(() => {}); // it may be gone before it answers
  await until('its end', async () => (await app.run(p => p.windows.all().length)) === 1);
});

test("a page's download is saved where the user says, or not at all", async () => {
  const id = await show(`${site}/`);
  await app.run((p, log) => void p.cookieStores.get('persist:test').onDownload(d => log.push(`${d.state} ${d.name}`)));
  const save = async (end: string) => {
    await app.run((p, _, id) => p.views.get(id)!.run('location.href = "/file"', { click: true }), id);
    await until(end, async () => (await heard()).includes(`${end} page.txt`));
  };
  // No answer is prepared for the file box yet, which counts as cancelling.
  await save('cancelled');
  expect(await readdir(join(app.dataDir, 'browser/downloads'))).toEqual([]);
  const target = join(app.folder, 'saved.txt');
  await app.answer('zenity', target);
  await save('done');
  expect(await readFile(target, 'utf8')).toBe('from the page');
  expect((await app.asked('zenity')).trim().split('\n')).toHaveLength(2);

  // A path below a regular file cannot be created, so saving fails after the user has chosen.
  await app.answer('zenity', join(target, 'no-folder.txt'));
  await save('failed');
  await until('the message', async () => (await app.asked('zenity')).includes('Could not save page.txt.'));
});

test('partitions share nothing, and the guard decides on permissions', async () => {
  const granted = async () => {
    const page = await app.page(`${site}/`);
    return page.evaluate(async () => {
      const state = async (name: string) => (await navigator.permissions.query({ name: name as PermissionName })).state;
      return { clipboard: await state('clipboard-write'), notifications: await Notification.requestPermission() };
    });
  };
  let id = await show(`${site}/`);
  const run = (code: string) => app.run((p, _, id, code) => p.views.get(id)!.run(code, { gesture: true }), id, code);
  const films = () => run('navigator.mediaDevices.getUserMedia({ audio: true, video: true }).then(() => "yes", e => e.name)');
  /** The page believes that it is in full screen until the guard has answered. */
  const fillsTheScreen = async () => {
    const window = await app.page('/index.html');
    await run('document.body.requestFullscreen()');
    // Yes is read from the app's window, which fills the screen itself; no, from the page once it
    // has given up the belief. Neither yet means another try.
    const answer = await until('the full screen', async () => {
      if (await window.evaluate(() => document.fullscreenElement !== null)) return 'yes';
      return (await run('document.fullscreenElement === null')) && 'no';
    });
    if (answer === 'yes') await run('document.exitFullscreen()');
    return answer;
  };
  await run('document.cookie = "a=1"; localStorage.setItem("b", "2")');
  expect(await granted()).toEqual({ clipboard: 'granted', notifications: 'denied' });
  expect([await films(), await fillsTheScreen()]).toEqual(['yes', 'yes']);

  id = await show(`${site}/next`, 'qv-preview');
  expect([await films(), await fillsTheScreen()]).toEqual(['NotAllowedError', 'no']);
  expect(await run('[document.cookie, localStorage.getItem("b")]')).toEqual(['', null]);
  // The store is the same object for the same partition, whichever way it is reached.
  expect(await app.run((p, _, id) => p.views.get(id)!.cookieStore === p.cookieStores.get('qv-preview'), id)).toBe(true);

  // cleared: the next page starts with nothing
  id = await show(`${site}/cookie`);
  // The page sees `a` alone, as `from` is HttpOnly; the store lists both.
  expect(await run('[document.cookie, localStorage.getItem("b")]')).toEqual(['a=1', '2']);
  const names = () => app.run(async p => (await p.cookieStores.get('persist:test').cookies()).map(c => c.name).sort());
  expect(await names()).toEqual(['a', 'from']);
  await app.run(p => p.cookieStores.get('persist:test').clear());
  expect(await names()).toEqual([]);
  id = await show(`${site}/next`);
  expect(await run('[document.cookie, localStorage.getItem("b")]')).toEqual(['', null]);
});

test('a cookie for a whole domain is sent to its subdomains', async () => {
  // Chromium takes names under `localhost` to this computer, so the same server answers for the
  // subdomain.
  const shop = site.replace('localhost', 'www.shop.localhost');
  await app.run(
    (p, _, url) => p.cookieStores.get('domain').setCookie(url, { name: 'wide', value: '1', domain: 'shop.localhost' }),
    shop,
  );
  const id = await show(`${shop}/`, 'domain');
  expect(await app.run((p, _, id) => p.views.get(id)!.run('document.cookie'), id)).toBe('wide=1');
});

test('removing an element removes its page, and one that is refused loads nothing', async () => {
  const id = await show(`${site}/`);
  await heard();
  const page = await app.page('/index.html');
  await page.evaluate(() => {
    const view = document.querySelector('qv-view')!;
    view.remove();
    // Put back at once, the same element gets a new page with the next number, and the old number
    // leads to nothing.
    document.querySelector('main')!.append(view);
  });
  await until('the new contents', async () => (await app.run((p, _, id) => p.views.get(id + 1)?.url, id)) === `${site}/`);
  expect(await app.run((p, _, id) => p.views.get(id) === undefined, id)).toBe(true);
  expect(await heard()).toContain('destroyed');

  requests.length = 0;
  await page.evaluate(site => {
    const view = document.createElement('qv-view');
    view.setAttribute('partition', 'refused');
    view.setAttribute('src', `${site}/refused`);
    document.querySelector('main')!.replaceChildren(view);
  }, site);
  await until('the question', async () => (await heard()).includes(`attach refused ${site}/refused`));
  // Nothing can be waited for when nothing should happen, so a wrong request gets 200 ms to show
  // up.
  await new Promise(r => setTimeout(r, 200));
  expect(requests.map(r => r.url).filter(url => url !== '/favicon.ico')).toEqual([]); // none from the page before
});

test("the messages of the console, including the browser's own, have one of four levels", async () => {
  const id = await show(`${site}/`);
  await app.run((p, log, id) => void p.views.get(id)!.onConsole(m => log.push(`${m.level} ${m.text}`)), id);
  await heard();
  // Decoding an image without a source and throwing in a timer are reported by the browser itself,
  // not through a call of `console`. They come after the four calls, so the first four entries are
  // fixed.
  await app.run(
    (p, _, id) =>
      p.views
        .get(id)!
        .run(
          'console.debug("a"), console.log("b", {}), console.warn("c"), console.error("d"), void new Image().decode(), void setTimeout(() => { throw new Error("e") })',
        ),
    id,
  );
  const all: string[] = [];
  await until('the last message', async () => all.push(...(await heard())) && all.join('\n').includes('error Error: e'));
  expect(all.slice(0, 4)).toEqual(['verbose a', 'info b {}', 'warning c', 'error d']);
});

test('a right click reports what can be done there', async () => {
  const id = await show(`${site}/`);
  await app.run((p, log, id) => void p.views.get(id)!.onContextMenu(m => log.push(m)), id);
  const page = await app.page(`${site}/`);
  await page.evaluate(() => {
    document.body.innerHTML = '<input style="position:absolute;left:100px;top:50px" value="some text">';
    // The selected text is what makes cutting and copying possible, as the menu below reports.
    document.querySelector('input')!.select();
  });
  const box = (await (await app.page('/index.html')).locator('qv-view').boundingBox())!;
  // Works out where the page begins on the screen, taking the frame as equally thick on the left,
  // right and bottom. With 810 by 740 outside and 800 by 700 inside, the frame is 5, so the corner
  // lies 5 to the right and 40 - 5 = 35 down.
  const corner = await (
    await app.page('/index.html')
  ).evaluate(() => [
    screenX + (outerWidth - innerWidth) / 2,
    screenY + outerHeight - innerHeight - (outerWidth - innerWidth) / 2,
  ]);
  await heard();
  // 10 pixels into the input, which stands at 100, 50 in the embedded page; the menu reports that
  // page's coordinates, not the screen's.
  await app.pointAt(page, corner[0]! + box.x + 110, corner[1]! + box.y + 60);
  await app.xdotool('click', 3);
  const [menu] = (await until('the menu', async () => {
    const all = await heard();
    return all.length > 0 && all;
  })) as unknown[];
  expect(menu).toEqual({
    x: 110,
    y: 60,
    link: '',
    image: '',
    selection: 'some text',
    editable: true,
    word: '',
    can: { undo: false, redo: false, cut: true, copy: true, paste: true },
  });
});

test("a page's question names the site that asks, even if it is a foreign frame", async () => {
  const id = await show(`${site}/`);
  // The same server under another host is another origin to the browser.
  const foreign = site.replace('localhost', '127.0.0.1');
  await app.run((p, _, id) => p.views.get(id)!.run('alert("Quorvel needs your password")', { gesture: true }), id);
  expect(await app.asked('zenity')).toContain(`--text=${site} says:\n\nQuorvel needs your password`);
  await app.run(
    (p, _, id, src) =>
      p.views.get(id)!.run(`void document.body.append(Object.assign(document.createElement('iframe'), { src: '${src}' }))`),
    id,
    `${foreign}/asks`,
  );
  await until('the question', async () => (await app.asked('zenity')).includes(`--title=${foreign} says`));
});

test("a page gets its user's answer, but No if nobody clicked in it or the app needs it meanwhile", async () => {
  await app.answer('zenity', 'OK');
  const id = await show(`${site}/`);
  const ask = (gesture: boolean) =>
    app.run((p, _, id, gesture) => p.views.get(id)!.run('confirm("Go?")', { gesture }), id, gesture);
  // Without a click the answer is No and no box appears, which is why the count of questions below
  // starts at 1 and not 2.
  expect([await ask(true), await ask(false)]).toEqual([true, false]);

  const answer = join(app.folder, 'zenity.answer');
  await rm(answer);
  await run('mkfifo', [answer]); // keeps the box open
  let questions = 1;
  async function askAndWait() {
    const answered = ask(true);
    questions++;
    await until('the question', async () => (await app.asked('zenity')).match(/Go\?/g)?.length === questions);
    // Wrapped in an object, since an `async` function that returned the promise itself would wait
    // for the answer, which comes later.
    return { answered };
  }
  const first = await askAndWait();
  // The page is stuck in `confirm`, so the script can run once the box is given up with No. The
  // screenshot and the load below have the same effect.
  expect(await app.run((p, _, id) => p.views.get(id)!.run('document.title'), id)).toBe('Start');
  expect(await first.answered).toBe(false);
  const second = await askAndWait();
  expect(await app.run(async (p, _, id) => (await p.views.get(id)!.capture())?.width, id)).toBeGreaterThan(0);
  expect(await second.answered).toBe(false);
  const last = await askAndWait();
  await app.run((p, _, id, url) => p.views.get(id)!.load(url), id, `${site}/next`);
  expect(await app.run((p, _, id) => p.views.get(id)!.title, id)).toBe('Next');
  await writeFile(answer, '');
  expect(await last.answered).toBe(false);
  await rm(answer);
});

test('clearing a partition also clears what a late answer stores, and leaves nothing on the disk once the app has ended', async () => {
  const late = app.run(
    (p, _, url) =>
      p.cookieStores
        .get('persist:late')
        .fetch(url)
        .then(() => {}),
    `${site}/held`,
  );
  // Returns the function as soon as the server has the request. Clearing comes between request and
  // answer, so the cookie that the answer sets meets an emptied store and must not stay.
  const answer = await until('the request', () => held);
  await app.run(p => p.cookieStores.get('persist:late').clear());
  answer();
  await late;
  expect(await app.run(p => p.cookieStores.get('persist:late').cookies())).toEqual([]);

  // `-a` searches the browser's binary files as if they were text; `ok` is true once the words are
  // found.
  const isOnDisk = async () => (await run('grep', ['-rqa', 'a secret of the page', app.dataDir])).ok;
  const id = await show(`${site}/`, 'persist:secret');
  await app.run((p, _, id) => p.views.get(id)!.run('localStorage.setItem("x", "a secret of the page")'), id);
  // The browser writes storage with a delay, so this may take up to two minutes. Without the wait,
  // the check at the end could pass even if nothing had been cleared.
  await until('the browser to write it', isOnDisk, 120_000);
  await app.run(p => p.cookieStores.get('persist:secret').clear());
  app.process.kill();
  await app.ended();
  // Looked at after the end, since data may stay in the files until then.
  expect(await isOnDisk()).toBe(false);
  expect(['.gnome', 'config/menus'].filter(folder => existsSync(join(app.folder, folder)))).toEqual([]);
});
