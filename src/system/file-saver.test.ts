/*
 * Checks the saver on a real folder, calling `finish` for the retry so that no timer has to run.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newFolder } from '../../dev/test-folder.js';
import { createFileSaver } from './file-saver.js';

test('a file that the disk refuses is written as soon as possible, in its newest form, and both events are reported', () => {
  const folder = join(newFolder(), 'folder');
  const file = join(folder, 'file');
  // A file where the folder belongs makes `mkdirSync` throw until it is removed.
  writeFileSync(folder, 'in the way');
  const saver = createFileSaver();
  const told: string[] = [];
  saver.onFailed(() => void told.push('failed'));
  saver.onCaughtUp(() => void told.push('saved'));
  saver.save(file, 'first');
  saver.save(file, 'second');
  rmSync(folder);
  // Only the write of 'second' is left, as the map keeps one per path.
  saver.finish();
  expect([readFileSync(file, 'utf8'), told]).toEqual(['second', ['failed', 'failed', 'saved']]);
});
