// The page's storage may be switched off, full or broken: then nothing was stored, and the app goes on.
import type { PersistStorage } from 'zustand/middleware';

let tellChange: ((key: string, value: string | null) => void) | undefined;
let isFrozen = false;

/** For the one listener that copies the storage. */
export const onStoredChange = (listener: typeof tellChange): void => void (tellChange = listener);

export function storedKeys(): string[] {
  try {
    return Object.keys(localStorage);
  } catch {
    return [];
  }
}

export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** False when the write has failed: for what the user has to know about. */
export function tryWriteStored(key: string, value: string | null): boolean {
  if (isFrozen) return true;
  try {
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, value);
    tellChange?.(key, value);
    return true;
  } catch {
    return false;
  }
}

/** Null removes the key. A value that cannot be written lasts until the page ends. */
export const writeStored = (key: string, value: string | null): void => void tryWriteStored(key, value);

/** The page has to reload afterwards. Until then it writes nothing more, since its stores know nothing of these values. */
export function restoreStored(entries: [key: string, value: string | null][]): void {
  for (const [key, value] of entries) writeStored(key, value);
  isFrozen = true;
}

/** Undefined when nothing is stored, or nothing readable. What it holds has to be tested: any version may have written it. */
export function readStoredJson(key: string): unknown {
  try {
    return JSON.parse(readStored(key) ?? '') as unknown;
  } catch {
    return undefined;
  }
}

export const writeStoredJson = (key: string, value: unknown): void => writeStored(key, JSON.stringify(value));

/** For polls, which mostly find what they found before. */
export function writeChangedJson(key: string, value: unknown): void {
  const text = JSON.stringify(value);
  if (text !== readStored(key)) writeStored(key, text);
}

/** For the stores that come back after a restart. Each tests what it finds in its own `merge`. */
export const persistedIn = <Saved>(): PersistStorage<Saved> => ({
  getItem(name) {
    const stored = readStoredJson(name);
    return typeof stored === 'object' && stored !== null && 'state' in stored ? { state: stored.state as Saved } : null;
  },
  setItem: writeStoredJson,
  removeItem: name => writeStored(name, null),
});
