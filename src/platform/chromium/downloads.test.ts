import { existsSync, mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { newFolder } from '../../../dev/test-folder.js';
import type { Dialogs } from '../platform.js';
import { Downloads, fileNameOf } from './downloads.js';
import type { Pipe } from './pipe.js';

const UTF8 = Buffer.from('Über.pdf').toString('latin1');

test.each([
  ['attachment; filename="plan; 2.txt"', undefined, 'plan; 2.txt'],
  ["attachment; filename=x; filename*=UTF-8''%C3%9Cber%20uns.pdf", 'mine.txt', 'Über uns.pdf'],
  ["attachment; filename*=UTF-8''%zz", 'mine.txt', 'mine.txt'],
  [`attachment; filename="${UTF8}"`, undefined, 'Über.pdf'],
  ['attachment; filename="..\\\\..\\\\a/../b.txt"', undefined, 'b.txt'],
  [';;=', 'mine.txt', 'mine.txt'],
  [null, `${'報'.repeat(120)}.pdf`, `${'報'.repeat(83)}.pdf`],
  [null, 'holiday\u202egpj.exe', 'holidaygpj.exe'],
  [null, undefined, 'log 100%.txt'],
])('a file with %s, called %s by the app, is saved as %s', (header, name, expected) => {
  const headers = new Headers(header === null ? {} : { 'content-disposition': header });
  expect(fileNameOf({ headers, url: 'http://localhost/files/log%20100%25.txt?a=b/c' }, name)).toBe(expected);
});

test('an address without a file name still gives a name', () => {
  for (const [url, name] of [
    ['http://localhost/', 'download'],
    ['http://localhost/%zz%00.txt', '%zz%00.txt'],
  ] as const)
    expect(fileNameOf({ headers: new Headers(), url })).toBe(name);
});

const OTHER_DISK = '/dev/shm';
test.skipIf(!existsSync(OTHER_DISK))('a download to another disk changes no other file there', async () => {
  const folder = mkdtempSync(join(OTHER_DISK, 'quorvel-test-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, 'plan.txt.part'), 'mine');
  const dialogs = { saveFile: ({ name }) => Promise.resolve(join(folder, name)) } as Dialogs;
  const nothing = () => undefined;
  const downloads = new Downloads({} as Pipe, newFolder(), dialogs, nothing, () => false);
  await downloads.save(new Response('new'), 'plan.txt', () => {});
  expect(readdirSync(folder)).toHaveLength(2);
  expect(['plan.txt', 'plan.txt.part'].map(name => readFileSync(join(folder, name), 'utf8'))).toEqual(['new', 'mine']);
});
