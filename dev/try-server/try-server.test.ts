import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startStandIn, type StandIn } from '../server/stand-in.js';
import { prepareSignedIn } from '../sessions.js';
import { tryServers } from './try-server.js';

let desktop: StandIn;
let v4: StandIn;
const dataDir = mkdtempSync(join(tmpdir(), 'quorvel-test-'));
beforeAll(async () => {
  desktop = await startStandIn({ kind: 'desktop', sample: true });
  v4 = await startStandIn({ kind: 'v4', sample: true });
});
afterAll(async () => {
  await Promise.all([desktop.close(), v4.close()]);
  rmSync(dataDir, { recursive: true, force: true });
});

test('servers that answer as the app expects lack nothing', async () => {
  await prepareSignedIn(dataDir, desktop.url, v4.url);
  const reports = await tryServers(dataDir, v4.url);
  expect(reports).toMatchObject([
    { origin: desktop.url, missing: [], empty: [], failures: [] },
    { origin: v4.url, missing: [], failures: [] },
  ]);
  for (const { requests } of reports) expect(requests).toBeGreaterThan(100);
});

/** The same server, with other names for some fields. */
async function withOtherNames(server: string, names: Record<string, string>) {
  const methods = new Set<string>();
  const answer = async (request: IncomingMessage) => {
    methods.add(`${request.method} ${request.url === '/login' ? 'login' : 'page'}`);
    const chunks = await request.toArray();
    const { cookie = '', 'content-type': type = '' } = request.headers;
    const body = chunks.length > 0 ? Buffer.concat(chunks as Buffer[]) : null;
    const own = await fetch(server + request.url, {
      method: request.method!,
      headers: { cookie, 'content-type': type },
      body,
      redirect: 'manual',
    });
    let text = await own.text();
    for (const [name, other] of Object.entries(names)) text = text.replaceAll(`"${name}":`, `"${other}":`);
    return { own, text };
  };
  const proxy = createServer((request, response) => {
    void answer(request).then(({ own, text }) => {
      response.writeHead(own.status, { 'set-cookie': own.headers.getSetCookie(), location: own.headers.get('location') ?? '' });
      response.end(text);
    });
  });
  await new Promise<void>(resolve => proxy.listen(0, '127.0.0.1', resolve));
  return { url: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`, methods, close: () => proxy.close() };
}

test('renamed fields are listed with their place, even those of the wiki, and nothing is ever written', async () => {
  const renamed = await withOtherNames(desktop.url, { filesTotal: 'fileCount', is_resolved: 'resolved' });
  await prepareSignedIn(dataDir, renamed.url);
  renamed.methods.clear();
  const [report] = await tryServers(dataDir, v4.url);
  renamed.close();
  expect(report!.missing).toEqual([
    '/scrum/api/tasks/<task>/detail: data.filesTotal',
    '/wiki/docs/api/comments/<id>: comments[].is_resolved',
  ]);
  expect([...renamed.methods]).toEqual(['GET page']);
});
