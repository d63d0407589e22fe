import type { Page } from 'playwright-core';

/** The bytes that a page's scripts and elements hold after a garbage collection. */
export async function heapOf(page: Page): Promise<number> {
  const target = await page.context().newCDPSession(page);
  await target.send('HeapProfiler.collectGarbage');
  const { usedSize, embedderHeapUsedSize } = await target.send('Runtime.getHeapUsage');
  await target.detach();
  return usedSize + embedderHeapUsedSize;
}
