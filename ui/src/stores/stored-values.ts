// The values that outlive the page: its tabs, chats, inbox and choices. The main process stores them. Each page gets them as
// `qvStored` before its scripts run, and sends every change at once.
import type { PersistStorage } from 'zustand/middleware';
import { isRecord } from '#contract/values.js';

globalThis.qvStored ??= {}; // missing in a test, or in a browser without the app

/** For values that were changed and not sent yet: what the main process still has, by key. */
const known = new Map<string, string | null>();

function sendChanges(): void {
  const changed = [...known].filter(([key, old]) => readStored(key) !== old);
  known.clear();
  if (changed.length > 0) window.qv?.storage.save(Object.fromEntries(changed.map(([key]) => [key, readStored(key)])));
}

export const readStored = (key: string): string | null => qvStored[key] ?? null;

/** Null removes the key. Changes in the same step of the page are stored together, so write in one step what belongs together. */
export function writeStored(key: string, value: string | null): void {
  const old = readStored(key);
  if (value === old) return;
  if (known.size === 0) queueMicrotask(sendChanges);
  if (!known.has(key)) known.set(key, old);
  if (value === null) delete qvStored[key];
  else qvStored[key] = value;
}

/** The keys that begin with this name and a space. When the page starts, the value that was changed last is at the end. */
export const storedKeysOf = (name: string): string[] => Object.keys(qvStored).filter(key => key.startsWith(`${name} `));

/** Undefined if there is no readable value. Check the result, since any version of the app may have written it. */
export function readStoredJson(key: string): unknown {
  try {
    return JSON.parse(readStored(key) ?? '') as unknown;
  } catch {
    return undefined;
  }
}

export const writeStoredJson = (key: string, value: unknown): void => writeStored(key, JSON.stringify(value));

/** For stores that are restored after a restart. Each checks its values in its own `merge`. */
export const persistedIn = <Saved>(): PersistStorage<Saved> => ({
  getItem(name) {
    const stored = readStoredJson(name);
    return isRecord(stored) && 'state' in stored ? { state: stored['state'] as Saved } : null;
  },
  setItem: writeStoredJson,
  removeItem: name => writeStored(name, null),
});
