import { expect, test } from 'vitest';
import { fileNameOf } from './downloads.js';

const UTF8 = Buffer.from('Über.pdf').toString('latin1');

test.each([
  ['attachment; filename="plan; 2.txt"', undefined, 'plan; 2.txt'],
  ["attachment; filename=x; filename*=UTF-8''%C3%9Cber%20uns.pdf", 'mine.txt', 'Über uns.pdf'],
  ["attachment; filename*=UTF-8''%zz", 'mine.txt', 'mine.txt'],
  [`attachment; filename="${UTF8}"`, undefined, 'Über.pdf'],
  ['attachment; filename="..\\\\..\\\\a/../b.txt"', undefined, 'b.txt'],
  [';;=', 'mine.txt', 'mine.txt'],
  [null, `${'報'.repeat(120)}.pdf`, `${'報'.repeat(82)}.pdf`],
  [null, 'holiday\u202egpj.exe', 'holidaygpj.exe'],
  [null, undefined, 'log 100%.txt'],
])('a file with %s, called %s by the app, is saved as %s', (header, name, expected) => {
  const headers = new Headers(header === null ? {} : { 'content-disposition': header });
  expect(fileNameOf({ headers, url: 'http://localhost/files/log%20100%25.txt?a=b/c' }, name)).toBe(expected);
});

test('an address that says nothing still gives a name', () => {
  for (const [url, name] of [
    ['http://localhost/', 'download'],
    ['http://localhost/%zz%00.txt', '%zz%00.txt'],
  ] as const)
    expect(fileNameOf({ headers: new Headers(), url })).toBe(name);
});
