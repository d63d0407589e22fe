// What the app remembers from one run to the next: one JSON object in a file that the user may edit.
import { readFileSync } from 'node:fs';
import { isRecord } from '../contract/values.js';
import { createFileSaver } from '../system/file-saver.js';
import { putAside } from '../system/put-aside.js';

export interface Settings {
  /** The value may be anything, for people edit the file: readers test it and have a default. Never change it in place. */
  get(key: string): unknown;
  /** Replaces whole values; one that is undefined is removed. The next `get` sees it. */
  set(patch: Record<string, unknown>): void;
}

function read(file: string): Record<string, unknown> {
  let reason: unknown = 'it holds no JSON object';
  try {
    const value: unknown = JSON.parse(readFileSync(file, 'utf8'));
    if (isRecord(value)) return value;
  } catch (e) {
    if ((e as NodeJS.ErrnoException).code === 'ENOENT') return {};
    reason = e;
  }
  // The file is cut off or badly edited. It is kept under another name, since the user may want it back.
  console.warn('[settings] the settings cannot be read, so the app starts anew', reason);
  try {
    console.warn(`[settings] the old file is now ${putAside(file)}`);
  } catch (e) {
    console.warn('[settings] could not keep the old settings', e);
  }
  return {};
}

export function openSettings(file: string, saver = createFileSaver()): Settings {
  const values = read(file);
  return {
    get: key => (Object.hasOwn(values, key) ? values[key] : undefined),
    set(patch) {
      for (const [key, value] of Object.entries(patch)) {
        if (value === undefined) delete values[key];
        else values[key] = value;
      }
      saver.save(file, JSON.stringify(values, null, 2));
    },
  };
}
