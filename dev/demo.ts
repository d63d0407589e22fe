// npm run demo: the app on two stand-in servers with sample data, signed in to both.
// npm run dev: the same, with its pages from their sources, so that changes show at once.
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { parseArgs } from 'node:util';
import { AppPages, portFile } from './pages.js';
import { startStandIn } from './server/stand-in.js';
import { prepareSignedIn } from './sessions.js';
import { hasDisplay, launchApp, startApp } from './start-app.js';

const { values: asked } = parseArgs({
  options: { shot: { type: 'string' }, 'user-data-dir': { type: 'string' }, sources: { type: 'boolean' } },
});
if (!hasDisplay && !asked.shot) {
  console.error('There is no display to show the app on. For a picture of it: npm run demo -- --shot quorvel.png');
  process.exit(1);
}

const root = fileURLToPath(new URL('../..', import.meta.url));
const passing = asked.shot && !asked['user-data-dir'] ? await mkdtemp(join(tmpdir(), 'quorvel-demo-')) : null;
const dataDir = passing ?? resolve(asked['user-data-dir'] ?? join(root, 'build/demo-data'));
const [desktop, v4] = await Promise.all([
  startStandIn({ kind: 'desktop', sample: true }),
  startStandIn({ kind: 'v4', sample: true }),
]);
await prepareSignedIn(dataDir, desktop.url, v4.url);

async function serveSources(): Promise<string> {
  const { createServer } = await import('vite');
  const server = await (await createServer({ root })).listen();
  return server.resolvedUrls!.local[0]!;
}
await rm(portFile(dataDir), { force: true });

const env = {
  DEFAULT_SERVER_URL: desktop.url,
  LIVE_SERVER_URL: v4.url,
  ...(asked.sources && { QV_DESKTOP_UI_DEV_URL: await serveSources() }),
};
const app = (asked.shot ? startApp : launchApp)(dataDir, env, 'inherit');
const ended = new Promise<number>(r => app.once('exit', code => r(code ?? 1)));
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => app.kill(signal)); // the app decides when it ends

async function takePicture(file: string): Promise<void> {
  const pages = await AppPages.connect(dataDir, app);
  const page = await pages.page('/index.html');
  await page.getByRole('tab').first().waitFor();
  await page.waitForFunction('qv.info().then(() => true, () => false)'); // the window has its size before it is answered
  await page.waitForFunction(() => !document.querySelector('[aria-busy=true]') && document.fonts.status === 'loaded');
  await writeFile(file, await page.screenshot());
  await pages.close();
}

let code = 0;
if (asked.shot) {
  await takePicture(asked.shot).catch((e: Error) => {
    console.error(e.message);
    code = 1;
  });
  app.kill();
}
const appCode = await ended;
if (passing) await rm(passing, { recursive: true, force: true });
process.exit(code || appCode);
