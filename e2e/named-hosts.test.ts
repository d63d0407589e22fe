// The app and its browser only connect to hosts that the user has named. A proxy sees every outgoing connection.
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, expect, test } from 'vitest';
import { app, beforeStart, page } from './signed-in.js';

const called: string[] = [];
const proxy = createServer(({ url }, response) => {
  // A proxy gets a plain HTTP request with its full address. For HTTPS it gets `CONNECT` with host
  // and port, which the other handler notes.
  called.push(url!);
  response.end();
}).on('connect', ({ url }, socket) => {
  called.push(url!);
  socket.destroy();
});

beforeStart(async env => {
  // Port 0 lets the system choose a free one, which is known only once the proxy listens.
  await new Promise<void>(listening => proxy.listen(0, '127.0.0.1', listening));
  env['http_proxy'] = env['https_proxy'] = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
});
afterAll(() => void proxy.close());

test('neither the start nor the spell checker connects to a host, and a wrong word still gets suggestions', async () => {
  const box = page.locator('[data-chat-composer]');
  await box.click();
  await app.xdotool('type', 'teh end ');
  await expect.poll(() => box.inputValue()).toBe('teh end ');
  // The point lies in the wrong word, the first in the box.
  await box.click({ button: 'right', position: { x: 22, y: 20 } });
  await page.getByRole('menuitem', { name: 'the', exact: true }).click();
  await expect.poll(() => box.inputValue()).toBe('the end ');
  // Checked last, so that connections caused by looking up suggestions count too.
  expect(called).toEqual([]);
});
