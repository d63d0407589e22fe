/*
 * Checks the bridge by sending its requests to a small HTTP server on this machine. The server
 * records each request in `seen` and then lets the current `answer` respond, so a test sets
 * `answer`, calls the bridge, and compares both the result and the recorded request. The log, the
 * sign-out count, the answer, the cookie stores and the bridge are renewed before each test, while
 * the server stays the same. Tests of the time limit put their own bridge in the shared variable,
 * and one of them replaces the cookie store's `fetch` too.
 */
import { createServer, type IncomingHttpHeaders, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { openCookieStores } from '../../../dev/sessions.js';
import { newFolder } from '../../../dev/test-folder.js';
import type { CookieStore } from '../../platform/platform.js';
import { sleep } from '../../system/signal.js';
import { createApiBridge } from './api-bridge.js';
import { SESSION_PARTITION } from './cookie-stores.js';

/**
 * Node gives header names in lower case, so the tests look them up as `x-csrf-token`, however the
 * bridge writes them.
 */
interface Seen {
  method: string;
  url: string;
  headers: IncomingHttpHeaders;
  body: string;
}
let seen: Seen[] = [];
let answer: RequestListener;
const server = createServer(async (request, response) => {
  // The whole body is read before the request is recorded and answered. So once a call has its
  // answer, its entry in `seen` is complete.
  const chunks = await request.toArray();
  seen.push({
    method: request.method!,
    url: request.url!,
    headers: request.headers,
    body: Buffer.concat(chunks as Buffer[]).toString(),
  });
  answer(request, response);
});
let origin = '';
let cookieStores: Awaited<ReturnType<typeof openCookieStores>>;
let bridge: ReturnType<typeof createApiBridge>;
let signedOut = 0;

beforeAll(async () => {
  // Port 0 lets the system choose a free port, so the origin can be built only after the server
  // listens.
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
});
beforeEach(async () => {
  seen = [];
  signedOut = 0;
  answer = (_, response) => response.end('{"success":true}');
  cookieStores = await openCookieStores(newFolder());
  bridge = createApiBridge(cookieStores);
});
/**
 * `bridge` and `origin` are read at each call, so a test that assigns a bridge with another time
 * limit can still use this function.
 */
const call = (request: Parameters<typeof bridge.apiRequest>[1]) => bridge.apiRequest(origin, request, () => signedOut++);

test('a query keeps its order, and leaves out empty values', async () => {
  const query = { ids: [3, 4], q: '', page: 2, archived: null, closed: false, none: [], name: 'a b' };
  await call({ path: '/scrum/api/backlog?page=1&x=y', query });
  // `page` replaces the value in the path and keeps its place, while the others are appended in
  // their order. The empty text, null and the empty list leave no trace, but `false` is a value
  // and is sent.
  expect(seen[0]!.url).toBe('/scrum/api/backlog?page=2&x=y&ids%5B%5D=3&ids%5B%5D=4&closed=false&name=a+b');
  expect(seen[0]!.headers).toMatchObject({ accept: 'application/json', 'x-requested-with': 'XMLHttpRequest' });
});

test('a search text that was pasted reaches the server as people type it', async () => {
  const asked = async (q: string) => {
    await call({ path: '/wiki/docs/api/search', query: { q } });
    return new URL(seen.at(-1)!.url, origin).searchParams.get('q');
  };
  // The invisible characters U+FEFF, U+200B and U+2060 are gone, and the no-break space has become
  // a plain one.
  expect(await asked('\ufeffCafe\u0301\u00a0log\u200bin\u2060')).toBe('Café login');
  // These texts contain joiners, a wide space and curly quotes that belong to the writing, so
  // cleaning must not touch them.
  for (const text of ['👩‍💻 ❤️', 'می‌خواهم', '報告\u3000書', '“don’t”']) expect(await asked(text)).toBe(text);
  // Nothing is left of this text after cleaning, and an empty value is left out of the address, so
  // the server finds no `q` at all.
  expect(await asked('\u200b')).toBeNull();
});

test('a request with an address outside the server or an unknown method is never sent', async () => {
  // The first path names a host and the second has no leading slash. The third passes the check of
  // the slashes, but URL parsing reads the backslash as a slash, so only the comparison of origins
  // refuses it.
  const refused = [{ path: '//other.example/x' }, { path: 'x' }, { path: '/\\other.example' }, { path: '/x', method: 'TRACE' }];
  for (const request of refused) expect(await call(request)).toEqual({ ok: false, status: 400, error: 'Invalid request.' });
  expect(seen).toEqual([]);
});

test('every request except a GET has a body and the CSRF token', async () => {
  // The cookie holds the token percent-encoded, and the header must carry it decoded: `a%2Fb`
  // becomes `a/b`.
  await cookieStores.get(SESSION_PARTITION).setCookie(origin, { name: 'csrfToken', value: 'a%2Fb' });
  await call({ path: '/a', method: 'get', body: { x: 1 } });
  // Null is a body and is sent as the JSON text `null`. Only undefined means that there is none,
  // as in the POST below, which has the token but no content type.
  await call({ path: '/b', method: 'delete', body: null });
  await call({ path: '/c', method: 'POST' });
  expect(seen.map(s => [s.method, s.headers['content-type'], s.headers['x-csrf-token'], s.body])).toEqual([
    ['GET', undefined, undefined, ''],
    ['DELETE', 'application/json', 'a/b', 'null'],
    ['POST', undefined, 'a/b', ''],
  ]);
  // A lone percent sign cannot be decoded, so the token is sent as it is instead of failing the
  // request.
  await cookieStores.get(SESSION_PARTITION).setCookie(origin, { name: 'csrfToken', value: '100%' });
  await call({ path: '/d', method: 'POST' });
  expect(seen[3]!.headers['x-csrf-token']).toBe('100%');
});

test('a file is uploaded as one part, and its name cannot add another', async () => {
  // Unchanged, the quote and the line break would end the file name and begin a header of their
  // own. In the name, each such character and the backslash becomes `_`; in the type, they are
  // removed.
  const file = { field: 'file', name: 'a"\r\nX: y\\ü.txt', mime: 'text/plain"\r\n', data: Buffer.from('hello') };
  await call({ path: '/up', method: 'POST', file });
  const { 'content-length': length, 'transfer-encoding': coding } = seen[0]!.headers;
  // The length counts bytes, not characters: `ü` takes two. With a length given, the stream is not
  // sent in chunks.
  expect([length, coding]).toEqual([String(Buffer.byteLength(seen[0]!.body)), undefined]);
  const boundary = /boundary=(----QuorvelDesktop[0-9a-f]{24})$/.exec(seen[0]!.headers['content-type']!)![1]!;
  expect(seen[0]!.body).toBe(
    `--${boundary}\r\nContent-Disposition: form-data; name="file"; filename="a___X: y_ü.txt"\r\nContent-Type: text/plain\r\n\r\nhello\r\n--${boundary}--\r\n`,
  );
  // The payload is built outside the bridge's `try`, so a bad field name rejects the promise
  // instead of returning a result with `ok: false`.
  await expect(call({ path: '/up', method: 'POST', file: { ...file, field: 'a b' } })).rejects.toThrow(
    'Invalid upload field name.',
  );
});

// Each row has a title, the server's answer and the exact result. A redirect to a login page is
// reported as 401 whatever its host, letter case or trailing slashes, and it is the one row that
// must call the sign-out callback.
test.each<[string, RequestListener, object]>([
  ['an empty body', (_, r) => r.writeHead(204).end(), { ok: true, status: 204, data: null }],
  ['a page', (_, r) => r.end('<html>'), { ok: false, status: 200, error: 'The server did not return JSON.' }],
  ['a refusal', (_, r) => r.writeHead(404).end('{"a":1}'), { ok: false, status: 404, data: { a: 1 } }],
  [
    'a redirect',
    (_, r) => r.writeHead(302, { Location: '/else?x' }).end(),
    { ok: false, status: 302, error: 'Unexpected redirect to /else?x' },
  ],
  [
    'a login page on any host',
    (_, r) => r.writeHead(302, { Location: '//other.example/LOGIN//' }).end(),
    { ok: false, status: 401, signedOut: true, error: 'Signed out.' },
  ],
])('%s', async (_, listener, expected) => {
  answer = listener;
  expect(await call({ path: '/x' })).toEqual(expected);
  expect(signedOut).toBe('signedOut' in expected ? 1 : 0);
});

test('an upload that makes progress may take longer than the time limit', async () => {
  const limit = 600;
  const cookieStore = {
    ...cookieStores.get(SESSION_PARTITION),
    // The bridge asks for the CSRF cookie before a POST; without one, it sends no token.
    cookies: async () => [],
    async fetch(_: string, { body, signal }: RequestInit = {}) {
      // Each turn pulls the next piece, which starts the time limit again. The stream prepares
      // nothing in advance, so the pace of this loop is the pace of the upload.
      for await (const sent of body as ReadableStream<Uint8Array>) {
        // A piece takes 75 ms. The file and the multipart text around it make 11 pieces, so the
        // upload takes at least 825 ms, more than the limit of 600 ms.
        await sleep(limit / 8);
        signal!.throwIfAborted();
        expect(sent.length).toBeLessThanOrEqual(64 * 1024);
      }
      return new Response('{"a": 1234}');
    },
  };
  bridge = createApiBridge({ get: () => cookieStore as unknown as CookieStore }, limit);
  const file = { field: 'file', name: 'a', mime: 'text/plain', data: new Uint8Array(10 * 64 * 1024) };
  expect(await call({ path: '/up', method: 'POST', file })).toMatchObject({ ok: true, data: { a: 1234 } });
});

test('an answer that is not complete in time fails, even if it makes progress', async () => {
  bridge = createApiBridge(cookieStores, 300);
  answer = (_, response) => {
    // A space every 50 ms keeps the answer moving without ending it. Only pieces of an upload
    // restart the timer, so the request is still stopped after 300 ms.
    const trickle = setInterval(() => response.write(' '), 50);
    // The connection closes when the bridge gives up; without this, the interval would run on.
    response.on('close', () => clearInterval(trickle));
  };
  // The exact comparison also shows that `unsent` is missing: this request did reach the server,
  // so it must not count as one that was never sent.
  expect(await call({ path: '/x' })).toEqual({
    ok: false,
    status: 0,
    error: "Can't reach the server (The server took too long to respond.).",
  });
});

test('the error for an unreachable server contains the reason', async () => {
  // Depending on the `fetch` in use, port 1 is refused by the system or blocked before a
  // connection is tried. `unsent` is set only in the first case, so the comparison below leaves it
  // open.
  const result = await bridge.apiRequest('http://127.0.0.1:1', { path: '/x' }, () => {});
  expect(result).toMatchObject({
    ok: false,
    status: 0,
    error: expect.stringMatching(/^Can't reach the server \(.*(ECONNREFUSED|bad port).*\)\.$/),
  });
});

test('a code is redeemed by a redirect that leads into the server', async () => {
  const grant = { ok: true as const, code: 'c d', verifier: 'v', serverOrigin: origin };
  // Every redirect sets a cookie, even the one to the login page, so a cookie alone does not show
  // that the code was accepted.
  const to =
    (location: string): RequestListener =>
    (_, r) =>
      r.writeHead(302, { Location: location, 'Set-Cookie': 's=1; Path=/' }).end();
  answer = to('/');
  expect(await bridge.exchangeCode(grant)).toBe(true);
  // The code and the verifier travel in the form body, and the address has no query.
  expect(seen[0]).toMatchObject({ url: '/desktop-auth/exchange', body: 'code=c+d&code_verifier=v' });
  // The redirect is not followed, but the cookie that came with it must be in the store, since it
  // is the new session.
  expect((await cookieStores.get(SESSION_PARTITION).cookies(origin)).map(c => c.name)).toEqual(['s']);
  answer = to('/login');
  expect(await bridge.exchangeCode(grant)).toBe(false);
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  answer = (_, r) => r.writeHead(403).end('Blocked by the filter of your company.');
  expect(await bridge.exchangeCode(grant)).toBe(false);
  // The warning gives the status and not the text of the page that was returned.
  expect(warn).toHaveBeenCalledWith('[auth] code exchange failed', 'The answer has the status 403.');
});
