import { rmSync } from 'node:fs';
import { request } from 'node:http';
import { text } from 'node:stream/consumers';
import { afterEach, expect, test, vi } from 'vitest';
import { newFolder, writeFiles } from '../../../dev/test-folder.js';
import { UI_HOST, serveUi } from './ui-server.js';

afterEach(() => vi.useRealTimers());

test('an open app still serves its pages after a new build has deleted the files', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const folder = writeFiles(newFolder(), { 'index.html': 'The page', 'assets/board.js': 'The board' });
  const port = await serveUi(folder, async () => {});
  const get = (path: string) =>
    new Promise<string>((resolve, reject) => {
      request({ port, path, headers: { host: UI_HOST } }, response => resolve(text(response)))
        .on('error', reject)
        .end();
    });
  vi.runAllTimers();
  expect(await get('/index.html')).toBe('The page');
  rmSync(folder, { recursive: true });
  expect(await get('/assets/board.js')).toBe('The board');
});
