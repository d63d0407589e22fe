// The page's storage may be switched off, full or broken: then nothing was stored, and the app goes on.
export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** Null removes the key. */
export function writeStored(key: string, value: string | null): void {
  try {
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, value);
  } catch {
    // It lasts until the page ends.
  }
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
