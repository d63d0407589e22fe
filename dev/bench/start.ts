// How soon the app is ready and how much memory it takes, compared to the browser alone with the same page.
import { spawn, type ChildProcess } from 'node:child_process';
import { cp, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import type { Page } from 'playwright-core';
import { openSettings } from '../../src/main/settings.js';
import { findBrowser } from '../../src/platform/chromium/find.js';
import { serveUi, UI_HOST } from '../../src/platform/chromium/ui-server.js';
import { gzipSync } from 'node:zlib';
import { memoryOf, shareOfCore } from './processes.js';
import { quantile, type BenchRow } from './row.js';
import { AppPages, OPEN_TO_PAGES, portFile } from '../pages.js';
import { startStandIn } from '../server/stand-in.js';
import { prepareSignedIn } from '../sessions.js';
import { cleanEnvironment, hasDisplay, startApp } from '../start-app.js';

const TIMES = 9;
const MB = 1e6;
/** The browser is busy with itself for a while after its start. */
const SETTLE_MS = 30_000;
/** Longer than the slowest poll's interval, a minute. */
const REST_MS = 90_000;
const root = fileURLToPath(new URL('../../..', import.meta.url));

export interface Candidate {
  /** The folder in which the browser keeps its profile. */
  dataDir: string;
  launch(): ChildProcess;
  address: string;
}

/** When the workbench showed the server's projects. */
export async function usable(page: Page): Promise<number> {
  const handle = await page.waitForFunction(() => {
    const there = [...document.querySelectorAll('button')].some(button => button.textContent.startsWith('Alpha'));
    return there && performance.timeOrigin + performance.now();
  });
  return (await handle.jsonValue()) as number;
}

/** Starts the candidate, measures it, and ends it. `stands` returns when it was ready; without it, this is its first paint. */
export async function measure({ dataDir, launch, address }: Candidate, stands?: (page: Page) => Promise<number>) {
  await rm(portFile(dataDir), { force: true });
  const from = Date.now();
  const child = launch();
  const ended = new Promise(r => child.once('exit', r));
  const pages = await AppPages.connect(dataDir, child);
  const page = await pages.page(address);
  const firstPaint = () =>
    page.waitForFunction(() => {
      const [paint] = performance.getEntriesByType('paint');
      return paint && performance.timeOrigin + paint.startTime;
    });
  const at = stands ? await stands(page) : ((await (await firstPaint()).jsonValue()) as number);
  await sleep(2000); // what it still loads counts too
  const memory = await memoryOf(child.pid!);
  const markup = await page.content();
  await pages.close();
  child.kill();
  await ended;
  return { ms: at - from, memory, markup };
}

export async function compare(app: Candidate, bare: Candidate, stands?: (page: Page) => Promise<number>) {
  const taken = { app: [] as { ms: number; memory: number }[], bare: [] as { ms: number; memory: number }[] };
  await measure(app, stands); // the first start prepares the profile
  await measure(bare);
  for (let i = 0; i < TIMES; i++) {
    taken.app.push(await measure(app, stands));
    taken.bare.push(await measure(bare));
  }
  const median = (key: 'ms' | 'memory') => ({
    app: quantile(taken.app.map(one => one[key])),
    bare: quantile(taken.bare.map(one => one[key])),
  });
  return { ms: median('ms'), memory: median('memory') };
}

/** The share of one core, in percent, that it uses while nobody touches it and no debugger is connected. */
async function atRest({ launch }: Candidate): Promise<number> {
  const child = launch();
  const ended = new Promise(resolve => child.once('exit', resolve));
  await sleep(SETTLE_MS);
  const share = await shareOfCore(child.pid!, REST_MS);
  child.kill();
  await ended;
  return share;
}

/** The scripts that have to be there before anything is drawn, compressed. */
async function firstScripts(): Promise<number> {
  const page = await readFile(join(root, 'ui/out/index.html'), 'utf8');
  const files = [...page.matchAll(/(?:src|href)="([^"]+\.js)"/g)].map(found => join(root, 'ui/out', found[1]!));
  return (await Promise.all(files.map(file => readFile(file)))).reduce((sum, code) => sum + gzipSync(code).length, 0);
}

export async function benchStart(): Promise<BenchRow[]> {
  const folder = await mkdtemp(join(tmpdir(), 'quorvel-bench-'));
  const server = await startStandIn({ kind: 'desktop', sample: true });
  try {
    const candidate = (name: string, address: string): Candidate => ({
      dataDir: join(folder, name),
      address,
      launch: () => startApp(join(folder, name), { ...cleanEnvironment(folder), QV_DEFAULT_SERVER_URL: server.url }),
    });
    const port = await serveUi(join(folder, 'ui'), async () => {});
    const bare = (path: string): Candidate => ({
      dataDir: join(folder, 'bare'),
      address: `http://${UI_HOST}${path}`,
      launch: () =>
        spawn(
          findBrowser(),
          [
            `--user-data-dir=${join(folder, 'bare/browser')}`,
            `--app=http://${UI_HOST}${path}`,
            `--host-resolver-rules=MAP ${UI_HOST}:80 127.0.0.1:${port}`,
            '--no-first-run',
            '--password-store=basic',
            OPEN_TO_PAGES,
            ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
            ...(hasDisplay ? [] : ['--headless=new']),
          ],
          { stdio: 'ignore', env: cleanEnvironment(folder) },
        ),
    });
    await cp(join(root, 'ui/out'), join(folder, 'ui'), { recursive: true });

    const signIn = await compare(candidate('signed-out', '/signin.html'), bare('/signin.html'));

    const workbench = candidate('signed-in', '/index.html');
    await prepareSignedIn(workbench.dataDir, server.url);
    const { markup } = await measure(workbench, usable);
    await writeFile(join(folder, 'ui/still.html'), markup.replace(/<script[^]*?<\/script>/g, ''));
    const whole = await compare(workbench, bare('/still.html'), usable);

    const tracking = candidate('tracking', '/index.html');
    await prepareSignedIn(tracking.dataDir, server.url);
    openSettings(join(tracking.dataDir, 'settings.json')).set({ agentTracking: true });
    await measure(tracking, usable);
    const [rest, restTracking, restBare] = await Promise.all([atRest(workbench), atRest(tracking), atRest(bare('/still.html'))]);

    const inMB = ({ app, bare }: { app: number; bare: number }) => ({ app: app / MB, bare: bare / MB });
    return [
      { name: 'Start to the first paint', unit: 'ms', ...signIn.ms, limit: { mostTimes: 2.5 } },
      { name: 'Memory of the whole', unit: 'MB', ...inMB(signIn.memory), limit: { more: 150 } },
      { name: 'Start to the usable workbench', unit: 'ms', ...whole.ms, limit: { mostTimes: 2.5 } },
      { name: 'Memory with the workbench', unit: 'MB', ...inMB(whole.memory), limit: { more: 150 } },
      { name: 'Processor time at rest', unit: '% of core', app: rest, bare: restBare, limit: { more: 0.5 } },
      { name: 'The same while agents are tracked', unit: '% of core', app: restTracking, bare: restBare, limit: { more: 1 } },
      {
        name: 'Script that the first paint needs, compressed',
        unit: 'KB',
        app: (await firstScripts()) / 1e3,
        limit: { most: 250 },
      },
    ];
  } finally {
    await server.close();
    await rm(folder, { recursive: true, force: true });
  }
}
