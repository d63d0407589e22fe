import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newFolder } from '../../dev/test-folder.js';
import { createFileSaver } from './file-saver.js';

test('the newest text is the one that stays, however it is written', async () => {
  const file = join(newFolder(), 'file');
  const saver = createFileSaver();
  const written = () => readFileSync(file, 'utf8');
  const first = saver.saveInBackground(file, 'first');
  await saver.saveInBackground(file, 'second');
  saver.save(file, 'third');
  await first;
  expect(written()).toBe('third');

  const last = saver.saveInBackground(file, 'last');
  saver.finish(); // the app ends
  expect(written()).toBe('last');
  await last;
});
