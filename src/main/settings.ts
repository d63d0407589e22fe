// The app's settings, which are stored as a JSON object in a file. The user may edit that file.
import { readFileSync } from 'node:fs';
import { isRecord } from '../contract/values.js';
import { createFileSaver } from '../system/file-saver.js';
import { putAside } from '../system/put-aside.js';

export interface Settings {
  /** The value may have any type, since users can edit the file. Check it, and use a default if necessary. Never change it in place. */
  get(key: string): unknown;
  /** Replaces whole values. Undefined removes a value. The next `get` returns the new one. */
  set(patch: Record<string, unknown>): void;
  /** Tells the user that the settings could not be read. Null if they were, or if there were none. */
  readonly loss: string | null;
}

/** Returns a sentence for the user if there are settings that cannot be read. */
function read(file: string): Record<string, unknown> | string {
  let reason: unknown = 'it holds no JSON object';
  try {
    const value: unknown = JSON.parse(readFileSync(file, 'utf8'));
    if (isRecord(value)) return value;
  } catch (e) {
    if ((e as NodeJS.ErrnoException).code === 'ENOENT') return {};
    reason = e;
  }
  let loss = 'Your settings could not be read, so code folders, automations and logins are no longer set up.';
  try {
    // The file is incomplete or was edited badly. It is renamed, not deleted, since the user may want it back.
    loss += ` The old settings are in ${putAside(file)}`;
  } catch (e) {
    console.warn('[settings] could not keep the old settings', e);
  }
  console.warn(`[settings] ${loss}`, reason);
  return loss;
}

export function openSettings(file: string, saver = createFileSaver()): Settings {
  const found = read(file);
  const loss = typeof found === 'string' ? found : null;
  const values = typeof found === 'string' ? {} : found;
  return {
    loss,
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
