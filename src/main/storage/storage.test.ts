/*
 * Runs the storage subject against a real folder, with a clock and a PATH that the tests control.
 * Before each test a new folder tree is made and the storage is opened on it; the tests then write
 * files, move the clock or put a script in the place of Docker, and look at what the storage
 * returns. They cover folder sizes, the remembered scan, Docker's figures, the prompt template and
 * the cleanup report.
 */
import { chmodSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { newFolder } from '../../../dev/test-folder.js';
import { openSettings } from '../settings.js';
import { parseDockerSize } from './docker.js';
import { folderUsage } from './folders.js';
import { createStorage, type Storage } from './storage.js';

let folder: string;
let storage: Storage;
/**
 * The storage reads this clock through a function, so a test can let a minute pass by adding to
 * it. It is not set back between tests.
 */
let now = 0;

const write = (path: string, content: string | Buffer) => {
  mkdirSync(join(folder, path, '..'), { recursive: true });
  writeFileSync(join(folder, path), content);
};
const open = (logDir = join(folder, 'data/logs')) =>
  createStorage({
    settings: openSettings(join(folder, 'settings.json')),
    dataDir: join(folder, 'data'),
    logDir,
    installDir: join(folder, 'app'),
    now: () => now,
  });

beforeEach(() => {
  // `$&` has a special meaning in the replacement text of String.replace. With it in every path,
  // the template test fails if the report's path is inserted that way.
  folder = join(newFolder(), '$&');
  for (const name of ['data/logs', 'app', 'bin', 'logs']) mkdirSync(join(folder, name), { recursive: true });
  // The folder is empty, so Docker counts as not installed on each machine until a test writes a
  // script there.
  vi.stubEnv('PATH', join(folder, 'bin'));
  storage = open();
});
afterEach(() => vi.unstubAllEnvs());

test('the size of a folder includes everything in it, counts links as links, and has a limit', async () => {
  write('data/big/one', Buffer.alloc(300_000));
  write('data/big/deep/two', Buffer.alloc(300_000));
  write('data/small', Buffer.alloc(100_000));
  // If the link were followed, the 600,000 bytes of "big" would count twice, and the total would
  // exceed the 800,000 allowed below.
  symlinkSync(join(folder, 'data/big'), join(folder, 'data/link'));
  const { bytes, partial, breakdown } = await folderUsage(join(folder, 'data'));
  expect([partial, breakdown.map(entry => entry.name).slice(0, 2)]).toEqual([false, ['big', 'small']]);
  expect(breakdown[0]!.bytes).toBeGreaterThanOrEqual(600_000);
  expect(bytes).toBeLessThan(800_000);

  for (let i = 0; i < 300; i++) write(`data/big/files/${i}`, 'x');
  const some = await folderUsage(join(folder, 'data'), 100);
  // The four names are big, link, logs and small. All are listed although the 100 entries run out
  // within "big"; a name reached after that adds 0 bytes.
  expect([some.partial, some.breakdown.length]).toEqual([true, 4]);
  expect(await folderUsage(join(folder, 'gone'))).toMatchObject({ bytes: 0, partial: false, breakdown: [] });
});

test('the report is kept for a minute unless a new one is asked for; logs within the data count there', async () => {
  const first = await storage.storageUsage();
  // Logs inside the data folder are already part of its size, so a figure of their own would count
  // them twice.
  expect(first.app.logs).toBeNull();
  expect(first.system).toHaveLength(1);
  expect(first.docker).toEqual({ available: false, reason: 'Docker is not installed.' });
  now += 10_000;
  // `toBe` compares identity: the same object shows that no second scan took place.
  expect(await storage.storageUsage()).toBe(first);
  const second = await storage.storageUsage(true);
  expect(second.scannedAt).toBe(now);
  now += 59_999;
  expect(await storage.storageUsage()).toBe(second);
  // Exactly 60,000 ms after the second scan, its result is no longer recent.
  now += 1;
  expect(await storage.storageUsage()).not.toBe(second);
  expect((await open(join(folder, 'logs')).storageUsage()).app.logs).toMatchObject({ path: join(folder, 'logs') });
});

test("Docker's sizes are shown, or why there are none", async () => {
  const docker = (script: string) => {
    write('bin/docker', `#!/bin/sh\n${script}\n`);
    chmodSync(join(folder, 'bin/docker'), 0o755);
    vi.stubEnv('PATH', [join(folder, 'bin'), '/usr/bin', '/bin'].join(delimiter));
    // Forced, because the result of an earlier script would otherwise be returned for up to a
    // minute.
    return storage.storageUsage(true);
  };
  const row = '{"Type":"Images","TotalCount":"3","Active":"x","Size":"1.2GB","Reclaimable":"512MB (91%)"}';
  // The second line, which is no record, is dropped, while a count that is no number ("x") becomes
  // 0 and keeps its row.
  expect((await docker(`echo '${row}'; echo nonsense`)).docker).toEqual({
    available: true,
    types: [
      {
        type: 'Images',
        count: 3,
        active: 0,
        size: '1.2GB',
        sizeBytes: 1.2e9,
        reclaimable: '512MB (91%)',
        reclaimableBytes: 512e6,
      },
    ],
  });
  expect((await docker('printf "\\nNo daemon\\nmore" >&2; exit 1')).docker).toEqual({ available: false, reason: 'No daemon' });
  expect(['0B', '2 kib', 'GB', '1.2.3GB', '5 apples'].map(parseDockerSize)).toEqual([0, 2048, null, null, null]);
});

test('a template must name the report; a blank one restores the built-in one', () => {
  const builtIn = storage.getTemplate().defaultTemplate;
  expect(storage.getTemplate()).toMatchObject({ template: builtIn, stored: '' });
  // The spaces at both ends must be kept, and both places for the path must be filled, not just
  // the first.
  const own = ' Look on {{OS}}, write {{REPORT_PATH}} and {{REPORT_PATH}} ';
  expect(storage.setTemplate(own)).toMatchObject({ template: own, stored: own });
  expect(() => storage.setTemplate('x'.repeat(8001))).toThrow('The template is too long (8001 of 8000 characters).');
  expect(() => storage.setTemplate('Look')).toThrow(
    'The template must contain {{REPORT_PATH}} so the agent knows where to write its report.',
  );
  const { prompt, reportPath } = storage.cleanupPrompt();
  expect(prompt).toBe(` Look on ${process.platform}, write ${reportPath} and ${reportPath} `);
  writeFileSync(reportPath, ''); // this also creates its folder
  expect(storage.setTemplate(' \n')).toMatchObject({ template: builtIn, stored: '' });
});

const REPORT = 'data/storage/cleanup-report.json';

test('a report is cleaned before it is shown', async () => {
  // Flaws that can be repaired: the title loses its control character and spaces, 12.9 becomes 12,
  // the unknown risk becomes medium and the note that is no text becomes empty. The command keeps
  // its line break.
  const item = { title: ' Cache\u0007 ', location: '~/.cache', bytes: 12.9, command: 'rm\n-r', risk: 'severe', note: 5 };
  // Entries that cannot be repaired, and so are left out: no object, no title once the control
  // character is gone, or a size that is negative or a text.
  const bad = [null, [], 'x', { ...item, title: '\u0001' }, { ...item, bytes: -1 }, { ...item, bytes: '5' }];
  const many = Array.from({ length: 250 }, (_, i) => ({ ...item, bytes: 100 + i, risk: 'low' }));
  // JSON.parse refuses a byte order mark, so it has to be removed first. The time is converted to
  // UTC: 08:00 at +02:00 becomes 06:00.
  write(REPORT, `\uFEFF${JSON.stringify({ generatedAt: '2026-05-10T08:00:00+02:00', items: [item, ...bad] })}`);
  const report = await storage.readCleanupReport();
  expect(report).toMatchObject({ exists: true, generatedAt: '2026-05-10T06:00:00.000Z', totalBytes: 12, error: null });
  expect(report.items).toEqual([
    { title: 'Cache', location: '~/.cache', bytes: 12, command: 'rm\n-r', risk: 'medium', note: '' },
  ]);
  write(REPORT, JSON.stringify({ generatedAt: 'soon', items: many }));
  const { items, generatedAt } = await storage.readCleanupReport();
  // The sizes run from 100 to 349 in the file. Sorting comes before the cut to 200, so 349 down to
  // 150 remain; the other way round, the largest would be 299.
  expect([items.length, items[0]!.bytes, items.at(-1)!.bytes, generatedAt]).toEqual([200, 349, 150, null]);
});

test('errors in a report are returned, not thrown', async () => {
  const problem = async () => {
    const { exists, error } = await storage.readCleanupReport();
    return exists ? error : 'missing';
  };
  expect(await problem()).toBe('missing');
  // The last text has 2,097,152 characters, twice the limit, and must be refused for its size, not
  // as invalid JSON.
  const cases: [string, string][] = [
    ['{', 'The report is not valid JSON.'],
    ['[]', 'The report must be an object with an "items" array.'],
    ['null', 'The report must be an object with an "items" array.'],
    [' '.repeat(2 ** 21), 'The report is not a regular file under 1048576 bytes.'],
  ];
  for (const [content, error] of cases) {
    write(REPORT, content);
    expect(await problem()).toBe(error);
  }
});
