// Messages between pages and the main process: their order, and who cannot send any.
import { once } from 'node:events';
import { readdir, readFile, readlink, stat } from 'node:fs/promises';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { run } from '../src/system/run.js';
import { until } from '../dev/test-app.js';
import { TestPlatform } from '../dev/test-platform.js';

interface TestBridge {
  ask(...args: unknown[]): Promise<unknown>;
  other(): Promise<unknown>;
  missing(): Promise<unknown>;
  sendNote(x: unknown): void;
  onPush(f: (x: unknown) => void): () => void;
}
declare const test1: TestBridge;

/**
 * One app serves nearly the whole file, so its log is shared too, and a test that leaves entries
 * behind can disturb the next.
 */
let app: TestPlatform;
beforeAll(async () => {
  app = await TestPlatform.start();
  await app.run(async (p, log) => {
    p.channels.handle('test:ask', (from, ...args) => {
      log.push({ window: from.id, args });
      if (args[0] === 'fail') throw new Error('No luck.');
      // The microtask and `setImmediate` put the pushes off until the handler has returned and its
      // answer can go first. A call with 'fail' throws above and pushes nothing.
      for (const n of [1, 2, 3]) queueMicrotask(() => setImmediate(() => void from.push('test:push', n)));
      return args[0] === 'nothing' ? undefined : args;
    });
    p.channels.handle('test:other', () => 'other');
    p.channels.on('test:note', (_, x) => void log.push({ told: x }));
    // `args` names how each argument is converted: with 'text', 'number' and 'asGiven', the call
    // `ask(null, '7', { a: [1] })` reaches the handler as '', 7 and the object unchanged. No
    // handler is registered for the channel of `missing`, which is what its error is about.
    const members = {
      ask: { kind: 'invoke', channel: 'test:ask', args: ['text', 'number', 'asGiven'] },
      missing: { kind: 'invoke', channel: 'test:missing', args: [] },
      sendNote: { kind: 'send', channel: 'test:note' },
      onPush: { kind: 'subscribe', channel: 'test:push' },
    } as const;
    p.app.serve('/private', async q => ({ type: 'text/plain', body: Buffer.from(`for ${q.get('who')}`) }));
    await p.windows.open({
      page: '/index.html',
      bridge: { name: 'test1', members },
      attach: ({ partition }) => ({ partition, guard: { navigate: () => true, open: () => null } }),
    });
    await p.windows.open({
      page: '/',
      bridge: { name: 'test2', members: { other: { ...members.missing, channel: 'test:other' } } },
    });
  });
});
afterAll(() => app?.stop());
/**
 * Takes the entries out as it returns them, so a second call gives just what came since.
 */
const heard = () => app.run((_, log) => log.splice(0));
test('answers arrive before the pushes that follow them, and errors with their text', async () => {
  const page = await app.page('/index.html');
  const seen = await page.evaluate(async () => {
    const seen: unknown[] = [];
    test1.onPush(n => seen.push(n));
    seen.push(await test1.ask(null, '7', { a: [1] }));
    // One answer and three pushes make four entries.
    while (seen.length < 4) await new Promise(r => setTimeout(r, 5));
    const fail = (p: Promise<unknown>) => p.then(String, (e: Error) => e.message);
    seen.push(await fail(test1.ask('fail')), await fail(test1.missing()), typeof (await test1.ask('nothing')));
    test1.sendNote('hello');
    return seen;
  });
  // The last `ask` brings three more pushes, which may or may not have arrived, so the comparison
  // ends after 1 + 3 + 3 = 7 entries.
  expect(seen.slice(0, 7)).toEqual([
    ['', 7, { a: [1] }],
    ...[1, 2, 3],
    "Error invoking remote method 'test:ask': Error: No luck.",
    "Error invoking remote method 'test:missing': Error: No handler registered for 'test:missing'",
    'undefined',
  ]);
  await until('the message', async () => JSON.stringify(await heard()).includes('"told":"hello"'));
});

test('a key named __proto__ arrives as an ordinary key', async () => {
  const page = await app.page('/index.html');
  const keys = await page.evaluate(async () => {
    // `JSON.parse` makes `__proto__` an own property, where an object literal would set the
    // prototype. If the way there or back copied it by plain assignment, `admin` would be
    // inherited and the second result true.
    const [, , echoed] = (await test1.ask('', 0, JSON.parse('{"__proto__":{"admin":true}}'))) as object[];
    return [Object.keys(echoed!), 'admin' in echoed!];
  });
  expect(keys).toEqual([['__proto__'], false]);
  await heard();
});

test('what a page sends before its window is returned belongs to that window', async () => {
  await app.run(async (p, log) => {
    let known: unknown = null;
    // `known` is filled when `open` resolves. A message handed over before that would be compared
    // with null and logged as false, so it has to wait for the window.
    p.channels.on('test:early', (from, x) => void log.push([x, from === known]));
    const bridge = { name: 'test3', members: { sendNote: { kind: 'send', channel: 'test:early' } } } as const;
    known = await p.windows.open({ page: '/early.html', bridge });
  });
  expect(await until('the message', async () => (await heard()).at(-1))).toEqual(['early', true]);
});

test('a page can reload itself, but cannot open another page', async () => {
  const page = await app.page('/index.html');
  // Returning false keeps the window open for the tests that follow; the entry shows whether the
  // question was asked.
  await app.run((p, log) => void p.windows.all()[0]!.onClosing(() => (log.push('closing'), false)));
  await app.xdotool('mousemove', 100, 100, 'click', 1); // the browser asks before it closes a page that the user has clicked in
  for (const leave of [
    'location.href = "https://example.com/"',
    'location.href = "/page.css"',
    'document.body.appendChild(document.createElement("form")).submit()',
  ])
    await page.evaluate(leave);
  // The mark lives on the `window` object of the old document, so its absence proves that a new
  // one is there.
  await page.evaluate(() => Object.assign(window, { old: true }));
  await page.evaluate(() => location.reload());
  await page.waitForFunction(() => !('old' in window) && test1);
  expect(new URL(page.url()).pathname).toBe('/index.html');
  expect(await heard()).toEqual([]);
  await page.evaluate(() => window.close()); // still asks
  await until('the question', async () => (await heard()).includes('closing'));
});

test('frames within a page, embedded pages and other windows cannot use a channel that is not theirs', async () => {
  const page = await app.page('/index.html');
  const site = createServer((_, response) => response.end('<title>Embedded</title>'));
  await once(site.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void site.close());
  await heard();
  await page.evaluate(
    async address => {
      const message = JSON.stringify({ n: 1, channel: 'test:note', args: ['from a frame'] });
      const code = `try { qvPost(${JSON.stringify(message)}) } catch {}`;
      const own = document.createElement('iframe');
      document.body.append(own);
      (own.contentWindow as unknown as { qvPost?: (m: string) => void }).qvPost?.(message);
      const page = document.createElement('iframe');
      page.src = URL.createObjectURL(new Blob([`<script>${code}</script>`], { type: 'text/html' }));
      const view = document.createElement('qv-view');
      view.setAttribute('partition', 'test');
      view.setAttribute('src', address);
      // Both promises are made before the elements are inserted, or their events could pass
      // unheard.
      const loaded = [new Promise(r => page.addEventListener('load', r)), new Promise(r => view.addEventListener('ready', r))];
      document.body.append(page, view);
      await Promise.all(loaded);
      // even our own script's function refuses what the window's bridge does not name
      const raw = own.contentWindow as unknown as { qvPost?: (m: string) => void };
      raw.qvPost?.(JSON.stringify({ n: 0, channel: 'test:other', args: [] }));
    },
    `http://127.0.0.1:${(site.address() as AddressInfo).port}/`,
  );
  // This is the first view that the file embeds, hence the number 1; a test before it that embeds
  // a page would shift the number.
  await app.run(p =>
    p.views.get(1)!.run('typeof qvPost === "function" && qvPost(JSON.stringify({ n: 0, channel: "test:note", args: ["view"] }))'),
  );
  expect(await heard()).toEqual([]);
});

test('other programs on this computer can read the files of the interface, and nothing else of the app', async () => {
  // without the debugging port of the tests
  const alone = await TestPlatform.prepare({ env: { QV_BROWSER_ARGS: '' } });
  try {
    alone.process = alone.launch();
    await until('the start', () => alone.output.includes('started'));
    await alone.run(async p => {
      p.app.serve('/private', async () => ({ type: 'text/plain', body: Buffer.from('secret') }));
      await p.windows.open({ page: '/index.html' });
    });

    const ports = await listening(alone.process.pid!);
    expect(ports).toHaveLength(1);
    // `request` sends the path as written, where `fetch` would resolve `/../` before sending it.
    // `resume` throws the body away, which frees the connection.
    const get = (path: string, host = 'quorvel-ui.localhost') =>
      new Promise<number>((resolve, reject) => {
        request({ port: ports[0]!, path, headers: { host } }, r => resolve(r.resume().statusCode!))
          .on('error', reject)
          .end();
      });
    expect(await get('/index.html')).toBe(200);
    expect(await get('/index.html', 'localhost')).toBe(403); // a web page that guesses the port
    // Besides climbing out of the folder in plain and encoded form, the list has a broken escape,
    // a zero byte and a path that starts with two slashes. Broken input has to end as 404, too,
    // not as an error of the server.
    for (const path of [
      '/private',
      '/../test-platform.ts',
      '/%2e%2e/test-platform.ts',
      '/..%2ftest-platform.ts',
      '/%',
      '/%00',
      '//etc/passwd',
    ])
      expect(await get(path), path).toBe(404);

    // The mask keeps the permission bits: 0o40700 for a folder becomes 0o700, shown as '700'.
    const modeOf = async (name: string) => ((await stat(join(alone.dataDir, name))).mode & 0o777).toString(8);
    expect([await modeOf('.'), await modeOf('instance'), await modeOf('browser'), await modeOf('cookies')]).toEqual([
      '700',
      '600',
      '700',
      '700',
    ]);
    // child processes of the app do not inherit the pipes to the browser
    const inherited = await alone.run(() => {
      // The function runs in the app's process, where the imports of this test are out of reach,
      // hence `getBuiltinModule`. `find` then lists its own descriptors, so a socket passed down
      // by the app would show up as a fourth line.
      const { execFileSync } = process.getBuiltinModule('node:child_process');
      return execFileSync('find', ['/proc/self/fd', '-lname', 'socket:*']).toString().trim().split('\n');
    });
    expect(inherited).toHaveLength(3); // its own input, output and error output
  } finally {
    await alone.stop();
  }
});

/** TCP ports on which the process or one below it listens. */
async function listening(pid: number): Promise<number[]> {
  const below = async (pid: number): Promise<number[]> => {
    // The filter drops the empty string after the last line break, which would otherwise become
    // process 0.
    const children = (await run('pgrep', ['-P', String(pid)])).stdout.split('\n').filter(Boolean).map(Number);
    return [pid, ...(await Promise.all(children.map(below))).flat()];
  };
  const sockets = new Set<string>();
  for (const p of await below(pid)) {
    // A process or descriptor may vanish while it is looked at, which counts as nothing found.
    // What is no socket adds an empty string, and no inode equals that.
    for (const fd of await readdir(`/proc/${p}/fd`).catch(() => []))
      sockets.add(/socket:\[(\d+)\]/.exec(await readlink(`/proc/${p}/fd/${fd}`).catch(() => ''))?.[1] ?? '');
  }
  const lines = (await readFile('/proc/net/tcp', 'utf8')) + (await readFile('/proc/net/tcp6', 'utf8').catch(() => ''));
  // Column 4 is the state, 0A for listening, and column 10 the inode that ties the line to a
  // descriptor. The port is hexadecimal after the last colon: "0100007F:1F90" gives 8080. The
  // heading falls out because its state is not 0A.
  return lines
    .split('\n')
    .map(line => line.trim().split(/\s+/))
    .filter(([, , , state, , , , , , inode]) => state === '0A' && sockets.has(inode!))
    .map(([, local]) => parseInt(local!.split(':').at(-1)!, 16));
}
