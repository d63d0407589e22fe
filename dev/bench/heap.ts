import { once } from 'node:events';
import type { Page } from 'playwright-core';
import { WebSocket } from 'ws';

/** The bytes that a page's scripts and elements hold after a garbage collection. */
export async function heapOf(page: Page): Promise<number> {
  const target = await page.context().newCDPSession(page);
  await target.send('HeapProfiler.collectGarbage');
  const { usedSize, embedderHeapUsedSize } = await target.send('Runtime.getHeapUsage');
  await target.detach();
  return usedSize + embedderHeapUsedSize;
}

/** The same for a Node.js process whose inspector listens at this address. */
export async function heapOfNode(inspectorUrl: string): Promise<number> {
  const socket = new WebSocket(inspectorUrl);
  await once(socket, 'open');
  const ask = async (method: string) => {
    socket.send(JSON.stringify({ id: 1, method }));
    return String((await once(socket, 'message'))[0]);
  };
  await ask('HeapProfiler.collectGarbage');
  const { result } = JSON.parse(await ask('Runtime.getHeapUsage')) as { result: { usedSize: number } };
  socket.close();
  await once(socket, 'close');
  return result.usedSize;
}
