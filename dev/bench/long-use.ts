// How soon the app is ready after months of use, compared to one that has just been installed.
import { mkdirSync, writeFileSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { openSettings } from '../../src/main/settings.js';
import { checkoutAt } from '../github/checkout.js';
import { startStandIn } from '../server/stand-in.js';
import { prepareSignedIn } from '../sessions.js';
import { cleanEnvironment, startApp } from '../start-app.js';
import { reloadWith, storedChats } from '../stored-values.js';
import { exchange, projectFolder } from './collector.js';
import { history } from './home.js';
import { timeOfKey } from './keys.js';
import { quantile, type BenchRow } from './row.js';
import { compare, measure, usable, type Candidate } from './start.js';

const TABS = 100;
const SESSIONS = 3000;
const FILES = 100_000;
/** After this time, what a start still does delays nobody. */
const STARTED_MS = 10_000;

/**
 * Tab n takes kind (n + 1) % 4, so the last tab, number 99, gets the first kind: a task, with the
 * id 99 % 8 + 1 = 4. Another number of tabs or kinds can put a different kind in front.
 */
const KINDS = [
  (n: number) => ({ kind: 'task', params: { taskId: (n % 8) + 1, source: 'qd' } }),
  (n: number) => ({ kind: 'wiki-page', params: { docId: (n % 5) + 1, source: 'qd' } }),
  () => ({ kind: 'terminal', params: {} }),
  () => ({ kind: 'web', params: { path: '/' } }),
];
/** The last one is in front: a task, with the state of its branch. */
const tabs = Array.from({ length: TABS }, (_, n) => ({
  id: `tab-${n}`,
  title: `Tab ${n}`,
  ...KINDS[(n + 1) % KINDS.length]!(n),
}));

/**
 * Commits 500 folders of 200 files each. The folder must not exist yet, or `mkdirSync` throws.
 */
function makeRepository(folder: string): void {
  const files = Array.from({ length: FILES }, (_, n) => [`src/part-${n % 500}/file-${n}.ts`, 'export {};\n']);
  mkdirSync(folder);
  const repository = checkoutAt(folder);
  repository.git('init', '--quiet', '--initial-branch=main');
  repository.commit('Start', Object.fromEntries(files) as Record<string, string>);
}

/** When the first key press would have been answered, had the user pressed the key as soon as the projects were shown. */
const answered = async (page: Page) => (await usable(page)) + (await timeOfKey(page, 'Control+k', '[role="dialog"]', ''));

/** The longest time for which the page was blocked while the app started. */
async function longestPause(page: Page): Promise<number> {
  await sleep(STARTED_MS);
  return page.evaluate(async () => {
    // `buffered` hands over long tasks from before the observer existed. If there are none, the
    // timer ends the wait with an empty list, and the result is 0. Browsers report tasks of more
    // than 50 ms here, so 0 means that none was longer, not that the page was idle.
    const tasks = await new Promise<PerformanceEntry[]>(resolve => {
      new PerformanceObserver(list => resolve(list.getEntries())).observe({ type: 'longtask', buffered: true });
      setTimeout(() => resolve([]), 1000);
    });
    return Math.max(0, ...tasks.map(task => task.duration));
  });
}

export async function benchLongUse(): Promise<BenchRow[]> {
  const folder = await mkdtemp(join(tmpdir(), 'quorvel-bench-'));
  const server = await startStandIn({ kind: 'desktop', sample: true });
  // Both candidates get the same settings and share one repository, so they differ in what use has
  // left behind. `launch` starts nothing until it is called.
  const candidate = async (name: string): Promise<Candidate> => {
    const home = join(folder, name);
    const dataDir = join(home, 'data');
    mkdirSync(home);
    await prepareSignedIn(dataDir, server.url);
    openSettings(join(dataDir, 'settings.json')).set({
      agentTracking: true,
      projectFolders: { 'p-alpha': join(folder, 'shop') },
    });
    return {
      dataDir,
      address: '/index.html',
      launch: () => startApp(dataDir, { ...cleanEnvironment(home), QV_DEFAULT_SERVER_URL: server.url }),
    };
  };
  try {
    makeRepository(join(folder, 'shop'));
    const [used, fresh] = [await candidate('used'), await candidate('fresh')];
    // Spreads the sessions over 40 projects, 75 in each: number 85 goes to `p5` as `s85.jsonl`.
    // The fresh candidate gets none.
    for (let n = 0; n < SESSIONS; n++)
      writeFileSync(join(projectFolder(join(folder, 'used'), `p${n % 40}`), `s${n}.jsonl`), exchange(n));
    // This start fills the used candidate's page storage with the tabs and chats. Its time is not
    // read; waiting for `answered` lets the page come up with them once before the comparison.
    await measure(used, async page => {
      await page.getByRole('button', { name: /^Alpha/ }).waitFor();
      const workbench = JSON.stringify({ state: { tabs, activeTabId: tabs.at(-1)!.id }, version: 0 });
      await reloadWith(page, { 'qv.workbench': workbench, ...storedChats(history) });
      return answered(page);
    });
    const { ms } = await compare(used, fresh, answered);
    const pauses: number[] = [];
    // The pauses come from starts of their own, since `longestPause` first waits ten seconds. Its
    // result goes into `pauses`, and the 0 merely fills the place of the time that the callback
    // has to return.
    for (let i = 0; i < 3; i++) {
      await measure(used, async page => {
        pauses.push(await longestPause(page));
        return 0;
      });
    }
    return [
      { name: 'Start to the first key after months of use', unit: 'ms', ...ms, limit: { mostTimes: 1.6 } },
      { name: 'Longest pause of the page meanwhile', unit: 'ms', app: quantile(pauses), limit: { most: 200 } },
    ];
  } finally {
    await server.close();
    await rm(folder, { recursive: true, force: true });
  }
}
