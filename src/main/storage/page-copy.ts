// A copy of the page's local storage, a file for each key. The browser tells nobody when it cannot write that storage:
// it drops the change, and after some failures in a row it deletes all of it, with every chat.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { FileSaver } from '../../system/file-saver.js';
import { removeHalfWritten } from '../../system/write-file.js';

const VALUE_ENDING = '.value';
/** While this file exists, the copy may hold changes that the browser has dropped. */
const AHEAD_FILE = 'ahead';

function textIn(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return undefined;
  }
}

export type PageCopy = ReturnType<typeof openPageCopy>;

export function openPageCopy(folder: string, saver: FileSaver) {
  const fileOf = (key: string) => join(folder, encodeURIComponent(key) + VALUE_ENDING);
  const aheadFile = join(folder, AHEAD_FILE);
  /** What the page has sent in this run, which the disk may not have taken yet. */
  const sent = new Map<string, string | null>();
  /** The beginning of a value whose other pieces have yet to come. */
  let begun = '';
  /** Only the first page of a run finds the storage as the browser has read it from the disk. */
  let wasAhead = existsSync(aheadFile);
  saver.onCaughtUp(() => saver.save(aheadFile, ''));
  void removeHalfWritten(folder);

  function readCopy(): Record<string, string | null> {
    const names = existsSync(folder) ? readdirSync(folder).filter(name => name.endsWith(VALUE_ENDING)) : [];
    const keys = names.map(name => decodeURIComponent(name.slice(0, -VALUE_ENDING.length)));
    return Object.fromEntries([...keys.map(key => [key, textIn(fileOf(key)) ?? null] as const), ...sent]);
  }

  return {
    async update(key: string, piece: string | null, isLast: boolean): Promise<void> {
      const text = piece === null ? null : begun + piece;
      begun = isLast ? '' : (text ?? '');
      if (!isLast) return;
      sent.set(key, text);
      await saver.saveInBackground(fileOf(key), text);
    },
    /** What a page that starts has to put back; nothing as long as the browser has lost nothing. */
    restore(isIntact: boolean): Record<string, string | null> {
      begun = ''; // the page before may have crashed within a value
      if (isIntact && !wasAhead) return {};
      const copy = readCopy();
      // A browser that could not open its storage goes on with one in memory, and finds the old one at the next start.
      const hasLost = !isIntact && Object.keys(copy).length > 0;
      saver.save(aheadFile, hasLost ? '' : null);
      wasAhead = false;
      return copy;
    },
  };
}
