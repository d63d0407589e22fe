// A task's git in the running app, on a repository of 20,000 files.
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { TestApp } from '../test-app.js';
import type { Qv } from '../../src/contract/channels.js';
import { openSettings } from '../../src/main/settings.js';
import { PLAIN_GIT, checkoutAt, type Checkout } from '../github/checkout.js';
import { startStandIn } from '../server/stand-in.js';
import { prepareSignedIn } from '../sessions.js';
import { quantile, type BenchRow } from './row.js';
import { scrollingRate } from './scrolling.js';
import { reloadWith } from '../stored-values.js';

/**
 * The long files are part of this number: 19,900 short ones and 100 long ones are committed.
 */
const FILES = 20_000;
const UNTRACKED = 50_000;
/** Rewritten, these give a diff beyond its cap of 2 MiB. */
const [LONG_FILES, LONG_FILE_LINES] = [100, 250];
const TIMES = 9;
const PROJECT = 'p-alpha';
const TASK = { taskUniqId: 'qd-task-4', taskKey: 'ALP-4', title: '' };

/**
 * Spreads the files over up to 100 subfolders: number 250 in `src` becomes
 * `src/part-50/file-250.ts`. The names depend on folder and number alone, so a second call with
 * the same folder overwrites the earlier files, and one with a new folder adds files.
 */
const filesIn = (folder: string, count: number, content: string) =>
  Object.fromEntries(Array.from({ length: count }, (_, n) => [`${folder}/part-${n % 100}/file-${n}.ts`, content]));
/**
 * Another unit changes each line of a file. From feet to metres, the 100 files lose 25,000 lines
 * and gain 25,000, at roughly 92 bytes a pair, which makes about 2.3 million bytes against the cap
 * of 2,097,152.
 */
const code = (unit: string) =>
  Array.from({ length: LONG_FILE_LINES }, (_, n) => `export const size${n} = measure(${n}, '${unit}');\n`).join('');

/** The git commands that the app starts during `work`. Git logs them once the app's own configuration tells it to. */
async function commandsDuring(home: Checkout, work: () => Promise<unknown>): Promise<string[][]> {
  const log = join(home.folder, 'git-events');
  home.write({ '.gitconfig': `[trace2]\neventTarget = ${log}\n` });
  await work();
  home.write({ '.gitconfig': '' });
  // Git creates the file when it logs, so `work` has to start at least one command; otherwise this
  // read throws.
  const lines = readFileSync(log, 'utf8').trim().split('\n');
  rmSync(log);
  const events = lines.map(line => JSON.parse(line) as { event: string; sid: string; argv: string[] });
  // A git started by another git carries its parent's id and a slash in its own. It is left out
  // because replaying the parent starts it again. `slice(1)` drops the program's name: `['git',
  // 'status']` becomes `['status']`.
  return events.filter(({ event, sid }) => event === 'start' && !sid.includes('/')).map(({ argv }) => argv.slice(1));
}

/**
 * Replays the commands one after another and returns their total, the start of each process
 * included.
 */
function timeBare(repo: Checkout, commands: string[][]): number {
  // Optional locks are off so that a status does not write a refreshed index back to the
  // repository between measurements.
  const env = { PATH: process.env['PATH'], ...PLAIN_GIT, GIT_OPTIONAL_LOCKS: '0' };
  const from = performance.now();
  for (const args of commands) {
    try {
      execFileSync('git', args, { cwd: repo.folder, env, stdio: 'pipe' });
    } catch {
      // Some commands only check something, and fail when the answer is "no".
    }
  }
  return performance.now() - from;
}

async function againstBare(page: Page, home: Checkout, repo: Checkout, what: 'state' | 'diff'): Promise<BenchRow> {
  const timeInApp = () =>
    page.evaluate(
      async ([member, project, task]) => {
        // The clock runs in the page, so the trip between the test and the browser is not counted.
        const from = performance.now();
        await (window as unknown as { qv: Qv }).qv.taskGit[member](project, task, 'working');
        return performance.now() - from;
      },
      [what, PROJECT, TASK] as const,
    );
  // This first call is recorded but not timed. Git's logging is off again before the measured
  // calls, which would otherwise pay for it.
  const commands = await commandsDuring(home, timeInApp);
  const [app, bare]: [number[], number[]] = [[], []];
  for (let i = 0; i < TIMES; i++) {
    app.push(await timeInApp());
    bare.push(timeBare(repo, commands));
  }
  return {
    name: `A task's ${what} among 20,000 files`,
    unit: 'ms',
    app: quantile(app),
    bare: quantile(bare),
    limit: { mostTimes: 1.3 },
  };
}

/** Presses the button, and tells when its dialog had drawn the selector's element and the longest time between two frames. */
const timeOpening = (button: Locator, selector: string) =>
  button.evaluate(async (element: HTMLElement, sought) => {
    const from = performance.now();
    let [last, pause] = [from, 0];
    // Waits for the next frame and keeps the longest gap so far, so work that blocks the page
    // shows up as one long gap.
    async function frame() {
      await new Promise(requestAnimationFrame);
      pause = Math.max(pause, performance.now() - last);
      last = performance.now();
    }
    element.click();
    while (!document.querySelector(`[role="dialog"] ${sought}`)) await frame();
    // The element was found in a frame's callback, before that frame was drawn; one more frame
    // brings its drawing into the time.
    await frame();
    return { shown: last - from, pause };
  }, selector);

async function benchDialogs(page: Page, repo: Checkout): Promise<BenchRow[]> {
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const close = () => page.getByRole('dialog').getByRole('button', { name: 'Close' }).click();
  const FIRST_FILE = 'section[aria-label$=".ts"]';

  repo.write(filesIn('long', LONG_FILES, code('metres')));
  const { shown } = await timeOpening(button('Changes'), FIRST_FILE);
  // Shows that the diff went over its cap; without this, the row could time a smaller diff
  // unnoticed.
  await page.getByText('This change set is too large to show in full.').waitFor();
  await button('Expand all').click();
  const rates: number[] = [];
  for (let i = 0; i < 3; i++) rates.push(await scrollingRate(page.getByRole('group', { name: 'Changed files' })));
  await close();

  // Puts the tracked files back as committed, the 20 edited ones included, so the next case is
  // about untracked files. The five in `added` are untracked and stay.
  repo.git('checkout', '--quiet', '.');
  repo.write(filesIn('new', UNTRACKED, 'new\n'));
  const changes = await timeOpening(button('Changes'), FIRST_FILE);
  const listed = parseInt(await page.getByText('files changed').innerText());
  await close();
  const commit = await timeOpening(button('Commit'), 'textarea');
  // Fails unless the dialog counts 2000 files, although 50,005 are untracked by now.
  await page.getByText('1000 of 2000 files chosen').waitFor();
  return [
    { name: 'The first file of a diff at its cap', unit: 'ms', app: shown, limit: { most: 1000 } },
    { name: 'Scrolling that diff, all files expanded', unit: 'frames/s', app: quantile(rates), limit: { least: 50 } },
    {
      name: 'Longest pause with 50,000 untracked files',
      unit: 'ms',
      app: Math.max(changes.pause, commit.pause),
      limit: { most: 200 },
    },
    { name: 'How many of them the changes list', unit: 'files', app: listed, limit: { most: 200 } },
  ];
}

export async function benchGit(): Promise<BenchRow[]> {
  const server = await startStandIn({ kind: 'desktop' });
  const app = await TestApp.prepare();
  try {
    const repo = checkoutAt(join(app.folder, 'shop'));
    mkdirSync(repo.folder);
    repo.git('init', '--quiet', '--initial-branch=main');
    repo.git('config', 'gc.auto', '0'); // it would run beside the measurements
    repo.commit('Start', { ...filesIn('src', FILES - LONG_FILES, 'old\n'), ...filesIn('long', LONG_FILES, code('feet')) });
    repo.git('switch', '--quiet', '-c', TASK.taskKey);
    // Twenty committed files change, because `src` repeats names from the commit; the five in
    // `added` are new to git.
    repo.write({ ...filesIn('src', 20, 'edited\n'), ...filesIn('added', 5, 'new\n') });

    await prepareSignedIn(app.dataDir, server.url);
    openSettings(join(app.dataDir, 'settings.json')).set({ projectFolders: { [PROJECT]: repo.folder } });
    await app.restart();
    const page = await app.page('/index.html');
    await page.getByRole('button', { name: /^Alpha/ }).waitFor();
    const tabs = [{ id: 'task', kind: 'task', title: 'Task', params: { taskId: 4, source: 'qd' } }];
    const stored = JSON.stringify({ state: { tabs, activeTabId: 'task', rightCollapsed: true }, version: 0 });
    await reloadWith(page, { 'qv.workbench': stored });
    await page.getByText('uncommitted').waitFor();

    // Wraps the app's folder for the sake of `write`, with which `commandsDuring` puts a
    // `.gitconfig` there.
    const home = checkoutAt(app.folder);
    // The dialogs come last because they rewrite the working tree that these two rows measure.
    const rows = [await againstBare(page, home, repo, 'state'), await againstBare(page, home, repo, 'diff')];
    return [...rows, ...(await benchDialogs(page, repo))];
  } finally {
    await app.stop();
    await server.close();
  }
}
