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

/** Changes the page's stored values and loads the workbench again; null removes a value. With `alone`, all others are removed. */
export async function reloadWith(page: Page, values: ValueChanges, { alone = false } = {}): Promise<void> {
  await page.evaluate(
    ([changes, alone]) => {
      const others = alone ? Object.keys(qvStored).map(key => [key, null]) : [];
      window.qv.storage.save({ ...Object.fromEntries(others), ...changes });
      // Until it is gone, the old page would go on storing values, for a late answer or because it is closing.
      globalThis.qvStored = new Proxy(qvStored, { set: () => true, deleteProperty: () => true });
    },
    [values, alone] as const,
  );
  // Playwright's own reload would ask first while a program runs.
  await Promise.all([page.waitForEvent('load'), page.evaluate(() => location.reload())]);
}
