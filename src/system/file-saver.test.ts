import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newFolder } from '../../dev/test-folder.js';
import { createFileSaver } from './file-saver.js';

test('what the disk refuses is written once it can be, in its newest form, and both are told', () => {
  const folder = join(newFolder(), 'folder');
  const file = join(folder, 'file');
  writeFileSync(folder, 'in the way');
  const saver = createFileSaver();
  const told: string[] = [];
  saver.onFailed(() => void told.push('failed'));
  saver.onCaughtUp(() => void told.push('saved'));
  saver.save(file, 'first');
  saver.save(file, 'second');
  rmSync(folder);
  saver.finish();
  expect([readFileSync(file, 'utf8'), told]).toEqual(['second', ['failed', 'failed', 'saved']]);
});
