// The app, signed in to a stand-in of each project server, for all tests of the file that imports it.
import type { Page } from 'playwright-core';
import { afterAll, beforeAll } from 'vitest';
import { startStandIn, type StandIn } from '../dev/server/stand-in.js';
import { prepareSignedIn } from '../dev/sessions.js';
import { TestApp } from './app.js';

export let desktop: StandIn;
export let v4: StandIn;
export let app: TestApp;
/** The workbench. */
export let page: Page;

beforeAll(async () => {
  [desktop, v4] = await Promise.all([startStandIn({ kind: 'desktop' }), startStandIn({ kind: 'v4' })]);
  app = await TestApp.prepare({ env: { LIVE_SERVER_URL: v4.url } });
  await prepareSignedIn(app.dataDir, desktop.url, v4.url);
  await app.restart();
  page = await app.page('/index.html');
});
afterAll(async () => {
  await app.stop();
  await Promise.all([desktop.close(), v4.close()]);
});
