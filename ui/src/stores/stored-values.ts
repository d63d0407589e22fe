// What outlives the page: its tabs, chats, inbox and choices. The main process keeps it, hands it to each page as `qvStored`
// before its scripts run, and hears of each change at once.
import type { PersistStorage } from 'zustand/middleware';
import { changeOf, type StoredValue } from '#contract/value-changes.js';
import { isRecord } from '#contract/values.js';

globalThis.qvStored ??= {}; // in a test, or in a browser without the app

/** The values that the main process has, of the keys that have changed since. */
const known = new Map<string, StoredValue | undefined>();

function sendChanges(): void {
  const changed = [...known].filter(([key, old]) => qvStored[key] !== old);
  known.clear();
  if (changed.length === 0) return;
  window.qv?.storage.save(Object.fromEntries(changed.map(([key, old]) => [key, changeOf(old, qvStored[key])])));
}

/** What is written in one step of the page is also stored in one, so write together what belongs together. */
function write(key: string, value: StoredValue | undefined): void {
  const old = qvStored[key];
  if (value === old) return;
  if (known.size === 0) queueMicrotask(sendChanges);
  if (!known.has(key)) known.set(key, old);
  if (value === undefined) delete qvStored[key];
  else qvStored[key] = value;
}

/** For a main process that has other values than this page took its changes from. */
export const sendAllStored = (): Promise<boolean> => window.qv.storage.replace(qvStored);

/** Earlier versions left the values to the browser, whose storage is emptied once they are safe. */
async function takeOverBrowserStorage(): Promise<void> {
  const { 'qv.storage.intact': _, ...values } = localStorage as unknown as Record<string, string>;
  if (Object.keys(values).length === 0) return;
  Object.assign(qvStored, values);
  if (await sendAllStored()) localStorage.clear();
}
// Every page stores its tabs, so without them none has run since the update.
if (!('qv.workbench' in qvStored) && globalThis.window?.qv) void takeOverBrowserStorage();

export function readStored(key: string): string | null {
  const value = qvStored[key];
  return typeof value === 'object' ? `[${value.join()}]` : (value ?? null);
}

/** Null removes the key. */
export const writeStored = (key: string, value: string | null): void => write(key, value ?? undefined);

/** Undefined when nothing is stored, or nothing readable. What it holds has to be tested: any version may have written it. */
export function readStoredJson(key: string): unknown {
  try {
    return JSON.parse(readStored(key) ?? '') as unknown;
  } catch {
    return undefined;
  }
}

export const writeStoredJson = (key: string, value: unknown): void => writeStored(key, JSON.stringify(value));

/** The items of a stored JSON list, each as its own JSON text. */
export function readStoredList(key: string): readonly string[] {
  const value = qvStored[key];
  if (typeof value === 'object') return value;
  const items = readStoredJson(key);
  return Array.isArray(items) ? items.map(item => JSON.stringify(item)) : [];
}

/** For a list of megabytes: an item whose text is still the same costs nothing. */
export const writeStoredList = (key: string, items: readonly string[]): void => write(key, items);

/** For the stores that come back after a restart. Each tests what it finds in its own `merge`. */
export const persistedIn = <Saved>(): PersistStorage<Saved> => ({
  getItem(name) {
    const stored = readStoredJson(name);
    return isRecord(stored) && 'state' in stored ? { state: stored['state'] as Saved } : null;
  },
  setItem: writeStoredJson,
  removeItem: name => writeStored(name, null),
});
