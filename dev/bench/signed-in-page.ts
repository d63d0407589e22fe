import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { AppPages } from '../pages.js';
import type { StandIn } from '../server/stand-in.js';
import { prepareSignedIn } from '../sessions.js';
import { cleanEnvironment, startApp } from '../start-app.js';

/** Starts the app, signed in to `server`, and hands its workbench to `measure`. Afterwards it ends the app and the server. */
export async function withSignedInPage<T>(
  server: StandIn,
  measure: (page: Page) => Promise<T>,
  env: NodeJS.ProcessEnv = {},
): Promise<T> {
  const dataDir = await mkdtemp(join(tmpdir(), 'quorvel-bench-'));
  await prepareSignedIn(dataDir, server.url);
  const app = startApp(dataDir, { ...cleanEnvironment(dataDir), ...env });
  const ended = new Promise(r => app.once('exit', r));
  try {
    const pages = await AppPages.connect(dataDir, app);
    const page = await pages.page('/index.html');
    await page.getByRole('button', { name: /^Alpha/ }).waitFor();
    const measured = await measure(page);
    await pages.close();
    return measured;
  } finally {
    app.kill();
    await ended;
    await server.close();
    await rm(dataDir, { recursive: true, force: true });
  }
}
