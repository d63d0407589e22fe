/*
 * Checks `followSystemNetwork` with real requests to a local HTTPS site that answers 'inside'. The
 * proxy and the SOCKS server connect to that site whatever address was asked for, so a name like
 * intranet.example needs no lookup, and `tunnels` shows which requests took the proxy. Each test
 * replaces the dispatcher of the whole process, so they must run one after another.
 */
import { createServer, type Server } from 'node:http';
import { connect, createServer as createSocketServer, type AddressInfo, type Server as SocketServer } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startSecureServer } from '../../dev/secure-server.js';
import { followSystemNetwork } from './network.js';

const tunnels: string[] = [];
let site: Server;
let cert: string;
let proxy: Server;
/**
 * Valid only once the server listens: port 0 lets the system pick a free one.
 */
const portOf = (server: SocketServer) => (server.address() as AddressInfo).port;

beforeAll(async () => {
  ({ site, cert } = await startSecureServer((_, response) => response.end('inside')));
  proxy = createServer().on('connect', ({ url }, socket) => {
    tunnels.push(url!);
    // The client starts TLS only after this answer, so it must go out before the site's bytes.
    socket.write('HTTP/1.1 200 OK\r\n\r\n');
    socket.pipe(connect(portOf(site), '127.0.0.1')).pipe(socket);
  });
  await new Promise<void>(listening => proxy.listen(0, '127.0.0.1', listening));
});
afterAll(() => [site, proxy].forEach(server => server.close()));

const read = async (url: string) => (await fetch(url)).text();

test("a company's certificate authority is trusted once the system names it", async () => {
  const url = `https://127.0.0.1:${portOf(site)}/`;
  await followSystemNetwork({});
  // Without the variables, only the built-in and the system's lists count, and the test
  // certificate is in neither.
  await expect(read(url)).rejects.toMatchObject({ cause: { code: 'DEPTH_ZERO_SELF_SIGNED_CERT' } });
  for (const name of ['SSL_CERT_FILE', 'NODE_EXTRA_CA_CERTS']) {
    await followSystemNetwork({ [name]: cert });
    expect(await read(url)).toBe('inside');
  }
});

test('requests use the proxy, except for those to this machine', async () => {
  await followSystemNetwork({ SSL_CERT_FILE: cert, HTTPS_PROXY: `127.0.0.1:${portOf(proxy)}` });
  expect([await read('https://intranet.example/'), await read(`https://127.0.0.1:${portOf(site)}/`)]).toEqual([
    'inside',
    'inside',
  ]);
  expect(tunnels).toEqual(['intranet.example:443']);
});

test.each([
  ['a name below an exception', 'https_proxy', 'https://git.corp.example/', 0],
  ['a name that only ends like one', 'https_proxy', 'https://mycorp.example/', 1],
  ['an address in a network', 'https_proxy', 'https://0.1.2.3/', 0],
  ['https without a proxy of its own', 'http_proxy', 'https://intranet.example/', 0],
  ['one proxy for all', 'all_proxy', 'https://intranet.example/', 1],
  ['an address while all are exceptions', 'https_proxy', 'https://0.1.2.3/', 0, '*'],
])('as with curl: %s', async (_, variable, url, count, no_proxy = '.other.example, corp.example,0.0.0.0/8') => {
  // Shared with the other tests, whose tunnels must not count here.
  tunnels.length = 0;
  await followSystemNetwork({ SSL_CERT_FILE: cert, [variable]: `127.0.0.1:${portOf(proxy)}`, no_proxy });
  await read(url).catch(() => {}); // most cannot be reached in a test
  expect(tunnels).toHaveLength(count);
});

test('requests also use a SOCKS proxy', async () => {
  const socks = createSocketServer(socket => {
    // The first data is the greeting, the second the wanted address, which is ignored. After that
    // the socket carries TLS to the site.
    socket.once('data', () => {
      socket.write(Uint8Array.of(5, 0)); // version 5, without a password
      socket.once('data', () => {
        socket.write(Uint8Array.of(5, 0, 0, 1, 0, 0, 0, 0, 0, 0)); // connected
        socket.pipe(connect(portOf(site), '127.0.0.1')).pipe(socket);
      });
    });
  });
  await new Promise<void>(listening => socks.listen(0, '127.0.0.1', listening));
  await followSystemNetwork({ SSL_CERT_FILE: cert, ALL_PROXY: `socks5://127.0.0.1:${portOf(socks)}` });
  expect(await read('https://intranet.example/')).toBe('inside');
  socks.close();
});
