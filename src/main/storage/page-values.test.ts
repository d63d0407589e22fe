/*
 * Checks that the page's values survive a kill, and that a broken file costs no more than it must.
 * An open database is locked for its process, so the tests do not open a file a second time:
 * openCopyOf copies it to a new folder and reads it there.
 */
import { copyFileSync, existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newFolder } from '../../../dev/test-folder.js';
import { createFileSaver } from '../../system/file-saver.js';
import { openPageValues } from './page-values.js';

/** Opens the files as they are now, like the next run after a kill. `stored` is what its page gets. */
function openCopyOf(file: string) {
  const copy = join(newFolder(), 'values.db');
  // The latest changes may be in the log alone, so a copy without it would look like a loss.
  for (const end of ['', '-wal']) if (existsSync(file + end)) copyFileSync(file + end, copy + end);
  const values = openPageValues(copy, createFileSaver());
  const stored = () =>
    new Function(`let qvStored; ${[...values.script()].join('')}; return qvStored`)() as Record<string, string>;
  return { ...values, stored, file: copy };
}

test('every change is there at the next start, with the last one at the end, and only the user can read the files', () => {
  // No file has this name, so nothing is copied and the database starts empty.
  const first = openCopyOf('none');
  expect(first.stored()).toEqual({});
  first.save({ tabs: '1', server: 'a', chat: 'one' });
  first.save({ tabs: '2 🙂\u2028', server: null });
  const next = openCopyOf(first.file);
  // The second save moves "tabs" behind "chat", because a changed key is deleted and inserted
  // again. "server" is gone, since null removes a key.
  expect(Object.entries(next.stored())).toEqual([
    ['chat', 'one'],
    ['tabs', '2 🙂\u2028'],
  ]);
  for (const end of ['', '-wal']) expect(statSync(first.file + end).mode & 0o777).toBe(0o600);
});

test.each(['damaged', 'no database'])('a file that is %s is renamed, and what could be read of it is used', kind => {
  const file = join(newFolder(), 'values.db');
  if (kind === 'damaged') {
    const first = openCopyOf('none');
    for (let n = 0; n < 100; n++) first.save({ [`key ${n}`]: 'x'.repeat(100_000) }); // enough for SQLite to move its log into the file
    const bytes = readFileSync(first.file);
    // Only the second half is overwritten, so the first rows, with "key 0" among them, can still
    // be read before the damage is met.
    writeFileSync(file, bytes.fill(0xff, bytes.length / 2));
  } else writeFileSync(file, 'text'.repeat(1000));
  const before = readFileSync(file);
  openPageValues(file, createFileSaver()).save({ tabs: '1' });
  const [aside = ''] = readdirSync(join(file, '..')).filter(name => name.includes('unreadable'));
  expect(readFileSync(join(file, '..', aside)).equals(before)).toBe(true);
  expect(openCopyOf(file).stored()).toMatchObject({ tabs: '1', ...(kind === 'damaged' && { 'key 0': 'x'.repeat(100_000) }) });
});
