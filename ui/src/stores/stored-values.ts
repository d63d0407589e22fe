// What outlives the page: its tabs, chats, inbox and choices. The main process keeps it, hands it to each page as `qvStored`
// before its scripts run, and hears of each change at once.
import type { PersistStorage } from 'zustand/middleware';
import { isRecord } from '#contract/values.js';

globalThis.qvStored ??= {}; // in a test, or in a browser without the app

/** By their keys, the values that the main process still has in place of what was written since. */
const known = new Map<string, string | null>();

function sendChanges(): void {
  const changed = [...known].filter(([key, old]) => readStored(key) !== old);
  known.clear();
  if (changed.length > 0) window.qv?.storage.save(Object.fromEntries(changed.map(([key]) => [key, readStored(key)])));
}

export const readStored = (key: string): string | null => qvStored[key] ?? null;

/** Null removes the key. What is written in one step of the page is also stored in one, so write together what belongs together. */
export function writeStored(key: string, value: string | null): void {
  const old = readStored(key);
  if (value === old) return;
  if (known.size === 0) queueMicrotask(sendChanges);
  if (!known.has(key)) known.set(key, old);
  if (value === null) delete qvStored[key];
  else qvStored[key] = value;
}

/** The keys that consist of this name and something more. When the page starts, the value that was changed last comes last. */
export const storedKeysOf = (name: string): string[] => Object.keys(qvStored).filter(key => key.startsWith(`${name} `));

/** Undefined when nothing is stored, or nothing readable. What it holds has to be tested: any version may have written it. */
export function readStoredJson(key: string): unknown {
  try {
    return JSON.parse(readStored(key) ?? '') as unknown;
  } catch {
    return undefined;
  }
}

export const writeStoredJson = (key: string, value: unknown): void => writeStored(key, JSON.stringify(value));

/** For the stores that come back after a restart. Each tests what it finds in its own `merge`. */
export const persistedIn = <Saved>(): PersistStorage<Saved> => ({
  getItem(name) {
    const stored = readStoredJson(name);
    return isRecord(stored) && 'state' in stored ? { state: stored['state'] as Saved } : null;
  },
  setItem: writeStoredJson,
  removeItem: name => writeStored(name, null),
});
