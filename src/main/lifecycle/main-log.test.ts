/*
 * Writes real log files in a new folder and reads them back, to check the entry format, the
 * rotation and a failed write.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { newFolder } from '../../../dev/test-folder.js';
import { openMainLog } from './main-log.js';

afterEach(() => vi.restoreAllMocks());

test('a log of more than 1 MiB is replaced by a new one, and a failure is only printed', () => {
  const folder = newFolder();
  const write = openMainLog(join(folder, 'logs'));
  const read = (name: string) => readFileSync(join(folder, 'logs', name), 'utf8');
  write('unresponsive', 'https://a.example/');
  expect(read('main.log')).toMatch(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z \[unresponsive\] https:\/\/a\.example\/\n$/);

  const full = 'x'.repeat(1024 * 1024);
  // Exactly 1 MiB is not over the limit, so the next entry is still appended. That makes the file
  // too large, and the entry after it starts a new one.
  writeFileSync(join(folder, 'logs/main.log'), full);
  write('a', 'b');
  expect(read('main.log')).toMatch(/^x+\d{4}.*\[a\] b\n$/);
  write('c', 'd');
  expect(read('main.log')).toMatch(/^\S+ \[c\] d\n$/);
  expect(read('main.log.old')).toMatch(/^x/);

  // A file in the folder's place makes `mkdirSync` throw, even with `recursive`.
  writeFileSync(join(folder, 'file'), '');
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  openMainLog(join(folder, 'file'))('a', 'b');
  expect(warn.mock.calls[0]?.[0]).toBe('[log] could not write the main log');
});
