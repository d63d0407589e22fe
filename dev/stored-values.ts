import type { Page } from 'playwright-core';
import type { ValueChanges } from '../src/contract/value-changes.js';

/** Loads the workbench anew after changing what is kept for it; null removes a value. With `alone`, nothing else is left. */
export async function reloadWith(page: Page, values: ValueChanges, { alone = false } = {}): Promise<void> {
  await page.evaluate(
    ([changes, alone]) => {
      const others = alone ? Object.keys(qvStored).map(key => [key, null]) : [];
      window.qv.storage.save({ ...Object.fromEntries(others), ...changes });
      // Until it has gone, the old page would go on writing, for a late answer or on its way out.
      globalThis.qvStored = new Proxy(qvStored, { set: () => true, deleteProperty: () => true });
    },
    [values, alone] as const,
  );
  // Not playwright's reload, which is the browser's: that would ask first while a program runs.
  await Promise.all([page.waitForEvent('load'), page.evaluate(() => location.reload())]);
}
