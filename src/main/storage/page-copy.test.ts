/*
 * Checks the copy of the page's storage on a real folder. Each call of nextRun stands for a new
 * start of the app: it opens the same folder with a fresh saver and no memory of what was sent, so
 * its results come from the files alone.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newFolder } from '../../../dev/test-folder.js';
import { createFileSaver } from '../../system/file-saver.js';
import { openPageCopy } from './page-copy.js';

const nextRun = (folder: string) => openPageCopy(folder, createFileSaver());

test('the copy comes back after a loss and at the start after that, and else stays away', async () => {
  const folder = newFolder();
  const copy = nextRun(folder);
  await copy.update('chats', '[1', false);
  copy.restore(true); // the page has crashed within a value
  // If the piece from before the crash were still remembered, the stored value would be "[1[1,
  // 2]".
  await copy.update('chats', '[1, ', false);
  await copy.update('chats', '2]', true);
  await copy.update('../odd/key', '', true);
  await copy.update('gone', 'soon', true);
  await copy.update('gone', null, true);
  const saved = { chats: '[1, 2]', '../odd/key': '' };

  expect(nextRun(folder).restore(true)).toEqual({});
  expect(nextRun(folder).restore(false)).toEqual(saved);
  // The loss reported just before has left its marker file, so even an intact storage gets the
  // copy once. This call removes the marker, and the next start gets nothing.
  expect(nextRun(folder).restore(true)).toEqual(saved);
  expect(nextRun(folder).restore(true)).toEqual({});
});

test('what the disk refused is saved later, and given to the first page of the next run', async () => {
  const folder = join(newFolder(), 'copy');
  writeFileSync(folder, 'in the way');
  const saver = createFileSaver();
  const told: string[] = [];
  saver.onFailed(() => void told.push('failed'));
  saver.onCaughtUp(() => void told.push('saved'));
  await openPageCopy(folder, saver).update('chats', '[1]', true);
  saver.finish();
  rmSync(folder);
  saver.finish();
  expect(told).toEqual(['failed', 'failed', 'saved']);

  const copy = nextRun(folder);
  expect(copy.restore(true)).toEqual({ chats: '[1]' });
  expect(copy.restore(true)).toEqual({});
});
