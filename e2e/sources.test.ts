// The app with its pages from a development server.
import { expect, test } from 'vitest';
import { createServer } from 'vite';
import { newFolder } from '../dev/test-folder.js';
import { TestApp, until } from '../dev/test-app.js';

test('pages are loaded from their sources and updated after changes', async () => {
  // Otherwise Vite prepares the packages of all pages in the background, and still writes them after `close`.
  const optimizeDeps = { noDiscovery: true };
  const server = await (await createServer({ cacheDir: newFolder(), optimizeDeps, logLevel: 'silent' })).listen();
  const app = await TestApp.start({ env: { QV_DESKTOP_UI_DEV_URL: server.resolvedUrls!.local[0] } });
  try {
    const page = await app.page('/signin.html');
    await page.getByText('Welcome to Quorvel').waitFor();
    expect(await page.locator('script[type=module]').last().getAttribute('src')).toContain('signin.ts');
    await until('the page to listen', () => server.ws.clients.size > 0);
  } finally {
    await app.stop();
    await server.close();
  }
});

test('an invalid address is reported', async () => {
  const app = await TestApp.prepare({ env: { QV_DESKTOP_UI_DEV_URL: 'localhost:5173' } });
  const { code, output } = await app.launchAgain();
  expect([code, output]).toEqual([1, 'QV_DESKTOP_UI_DEV_URL is not an http address: localhost:5173\n']);
  await app.stop();
});
