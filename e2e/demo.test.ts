// npm run demo on a machine without a display.
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newFolder } from '../dev/test-folder.js';
import { run } from '../src/system/run.js';

const folder = newFolder();
const demo = (...args: string[]) =>
  run(process.execPath, ['build/dev/demo.js', ...args], {
    env: { DISPLAY: undefined, WAYLAND_DISPLAY: undefined, HOME: folder, XDG_CONFIG_HOME: undefined, XDG_DATA_HOME: undefined },
  });

test('saves a picture of the workbench and ends', async () => {
  const shot = join(folder, 'window.png');
  const dataDir = join(folder, 'data');
  const { code, err } = await demo('--shot', shot, `--user-data-dir=${dataDir}`);
  expect(err).toBe('');
  expect(code).toBe(0);
  const png = await readFile(shot);
  expect(png.readUInt32BE(16)).toBeGreaterThan(1300); // the window without its edges
  expect(png.length).toBeGreaterThan(30_000); // an empty window is a tenth of that
  expect(await readdir(dataDir)).toContain('settings.json');
  expect((await run('pgrep', ['-f', `user-data-dir=${dataDir}`])).out).toBe('');
});

test('says how to get a picture when there is nothing to show the app on', async () => {
  const { code, err } = await demo();
  expect(code).toBe(1);
  expect(err).toMatch(/^There is no display.* npm run demo -- --shot quorvel\.png\n$/);
});
