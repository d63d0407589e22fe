import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { newFolder } from '../../../dev/test-folder.js';
import { logPrinted, openMainLog } from './main-log.js';

afterEach(() => vi.restoreAllMocks());

test('a log of more than 1 MiB makes room for a new one, and a failure is only told', () => {
  const folder = newFolder();
  const write = openMainLog(join(folder, 'logs'));
  const read = (name: string) => readFileSync(join(folder, 'logs', name), 'utf8');
  write('unresponsive', 'https://a.example/');
  expect(read('main.log')).toMatch(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z \[unresponsive\] https:\/\/a\.example\/\n$/);

  const full = 'x'.repeat(1024 * 1024);
  writeFileSync(join(folder, 'logs/main.log'), full);
  write('a', 'b');
  expect(read('main.log')).toMatch(/^x+\d{4}.*\[a\] b\n$/);
  write('c', 'd');
  expect(read('main.log')).toMatch(/^\S+ \[c\] d\n$/);
  expect(read('main.log.old')).toMatch(/^x/);

  writeFileSync(join(folder, 'file'), '');
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  openMainLog(join(folder, 'file'))('a', 'b');
  expect(warn.mock.calls[0]?.[0]).toBe('[log] could not write the main log');
});

test('what is printed as a warning or an error is written down once, without the fields of errors', () => {
  const print = vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const lines: string[] = [];
  logPrinted((label, detail) => void lines.push(`${label} ${detail.split('\n', 1)[0]}`));
  const refused = Object.assign(new Error('No answer'), { password: 'secret' });
  for (const port of [4001, 4002]) console.warn(`[bridge] port ${port} is taken`, refused);
  console.error('[git] failed');
  console.warn('[log] could not write the main log', refused); // or the log would go on about itself
  expect(lines).toEqual(['warning [bridge] port 4001 is taken Error: No answer', 'error [git] failed']);
  expect(print).toHaveBeenCalledTimes(3);
  for (let i = 0; i < 300; i++) console.warn('x'.repeat(i));
  expect(lines).toHaveLength(200);
});
