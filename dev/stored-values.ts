import type { Page } from 'playwright-core';
import type { ValueChanges } from '../src/contract/storage.js';

/** As the page stores them. */
export function storedChats(
  chats: { id: string; title: string; cli: string; messages: { id: string }[] }[],
): Record<string, string> {
  const values: Record<string, string> = { 'qv.home.chats': JSON.stringify(chats.map(({ id }) => id)) };
  for (const chat of chats) {
    const key = `qv.home.chats ${chat.id}`;
    values[key] = JSON.stringify({ ...chat, messages: chat.messages.map(({ id }) => id) });
    for (const message of chat.messages) values[`${key} ${message.id}`] = JSON.stringify(message);
  }
  return values;
}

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
