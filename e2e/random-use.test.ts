// Random clicks and keys on every screen, while the servers are slow and fail. The seed determines the choices but not the
// timing, so a failure names the last steps. A longer run: QV_TEST_SEED=7 QV_TEST_SECONDS=600 npm run test:random
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Failure } from '../dev/server/core/rules.js';
import { SAMPLE_FOLDER } from '../dev/demo/sample-project.js';
import { checkoutAt } from '../dev/github/checkout.js';
import { sleep } from '../src/system/signal.js';
import { uncaught } from '../dev/test-app.js';
import { withSampleProject } from './days-work.js';
import { app, button, desktop, openTask, page, v4, withSampleData } from './signed-in.js';
import { reloadWith } from '../dev/stored-values.js';

const SEED = Number(process.env['QV_TEST_SEED'] ?? 1);
const RUN_MS = Number(process.env['QV_TEST_SECONDS'] ?? 120) * 1000;
const VISIT_MS = 3000;
/** A step that takes longer has opened something that blocks the page's input. */
const STEP_MS = 3000;

withSampleData();
withSampleProject();

interface Screen {
  kind: string;
  params?: object;
  stored?: Record<string, string>;
  /** Buttons and menu items that lead to a dialog which random clicks would seldom open. */
  way?: (string | RegExp)[];
}
const BRANCHED = { taskId: 4, source: 'qd' };
const SECTIONS = 'general theme account accounts agents folders integrations storage shortcuts'.split(' ');
const screensToVisit = (worktree: string): Screen[] => [
  ...'home tasks board mywork todos repos threads inbox automations wiki terminal'.split(' ').map(kind => ({ kind })),
  ...['Changes', 'Commit', 'Merge'].map(name => ({ kind: 'task', params: BRANCHED, way: [name] })),
  { kind: 'task', params: BRANCHED },
  { kind: 'task', params: { taskId: 8, source: 'qd' } },
  { kind: 'task', params: { taskId: 2, source: 'v4' } },
  { kind: 'terminal', params: { cwd: worktree }, way: ['Checkpoints', 'Save checkpoint', 'Checkpoints', /^\d+\. /] },
  { kind: 'wiki-page', params: { docId: 1 } },
  { kind: 'web', params: { path: '/' } },
  { kind: 'preview', params: { mode: 'web', url: 'http://localhost:2/' } },
  ...['workspaces', 'tasks', 'reports'].map(mode => ({ kind: 'agents', stored: { 'qv.agentBoard.mode': mode } })),
  ...SECTIONS.map(section => ({ kind: 'settings', params: { section } })),
];
const KEYS = 'Enter Escape Tab Shift+Tab ArrowDown ArrowUp ArrowLeft ArrowRight Space Home End Delete j k x e c / ?'.split(' ');
const CHORDS = ['Control+k', 'Control+Enter', 'Control+a', 'Control+z'];
// If any of these reaches a shell, it does no harm.
const TEXTS = ['login', 'ALP-4', '@', '/', '-1', '1e99', '2026-02-30', '([*\\', '<b', '%', 'שלום 🙂', 'x'.repeat(300)];
const FAILURES: Failure[] = [
  'drop',
  'cut',
  { status: 500 },
  { status: 403, error: 'Not allowed.' },
  { status: 200, text: '<p>' },
];
const CONTROLS = `button, a[href], input, textarea, summary, [contenteditable], [tabindex], [data-list-row],
  [role=option], [role^=menuitem], [role=row], [role=tab], [role=treeitem]`;

let state = Math.imul(SEED, 0x9e3779b1); // or small seeds would begin with similar numbers
/** From 0 to below 1, from a linear congruential generator. */
const random = () => (state = (Math.imul(state, 1664525) + 1013904223) >>> 0) / 2 ** 32;
const oneOf = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)]!;

function upsetServer(): void {
  const server = oneOf([desktop, desktop, v4]);
  const next = { path: '/**', times: 1, after: random() < 0.5 };
  const dice = random();
  if (dice < 0.15) server.delay(next, random() * 1500);
  else if (dice < 0.22) server.fail(next, oneOf(FAILURES));
  else if (dice < 0.24) server.reply(next, 200, { success: true, data: oneOf([null, [], {}]) });
}

const clicked = new Set<string>();
const dialogsSeen = new Set<string>();

/** The controls that the mouse can reach: mostly those in the topmost menu or dialog, or else those of the screen. */
const lookAround = () =>
  page.evaluate(
    ([selector, where]) => {
      const layer = [...document.querySelectorAll('[role=dialog], [role=alertdialog], [role=menu], [role=listbox]')].at(-1);
      const area = (where < 0.85 && (layer ?? document.querySelector('[data-tab-layer=main]:not([data-unseen])'))) || document;
      const controls = [...area.querySelectorAll(selector)].flatMap(control => {
        const { left, top, width, height } = control.getBoundingClientRect();
        const [x, y] = [left + width / 2, top + height / 2];
        const hit = width > 0 ? document.elementFromPoint(x, y) : null;
        if (!hit || !control.contains(hit)) return [];
        const name = ((hit.closest(selector) ?? control).ariaLabel ?? control.textContent).slice(0, 40);
        return /Sign out|Quit|Quorvel menu|Close window|Minimize/.test(name) ? [] : [{ x, y, name }];
      });
      const titles = document.querySelectorAll(':is([role=dialog], [role=alertdialog]) h2');
      return { controls, dialogs: [...titles].map(title => title.textContent) };
    },
    [CONTROLS, random()] as const,
  );

/** Mostly one that has not been clicked yet. Otherwise a run would seldom open a dialog. */
async function findControl() {
  const { controls, dialogs } = await lookAround();
  for (const title of dialogs) dialogsSeen.add(title);
  const untried = controls.filter(({ name }) => !clicked.has(name));
  return oneOf(untried.length > 0 && random() < 0.8 ? untried : controls);
}

/** Returns a description of the step. */
async function act(): Promise<string> {
  const dice = random();
  const control = dice < 0.7 && (await findControl());
  if (control) {
    const how = oneOf([{}, {}, {}, {}, {}, {}, { clickCount: 2 }, { button: 'right' }] as const);
    clicked.add(control.name);
    await page.mouse.click(control.x, control.y, how);
    return `click "${control.name}" ${JSON.stringify(how)}`;
  }
  if (dice > 0.95) {
    await page.mouse.wheel(0, oneOf([-600, 600, 600]));
    return 'scroll';
  }
  if (dice > 0.85) {
    const text = oneOf(TEXTS);
    await page.keyboard.insertText(text);
    return `type ${text}`;
  }
  const key = oneOf([...KEYS, ...CHORDS]);
  await page.keyboard.press(key);
  return `press ${key}`;
}

/** Loads the workbench again while it may still be busy, with one more tab in front. */
async function showScreen({ kind, params, stored = {}, way = [] }: Screen): Promise<void> {
  await page.evaluate(() => addEventListener('beforeunload', event => event.stopImmediatePropagation(), { capture: true }));
  const workbench = JSON.parse(String(await page.evaluate(() => qvStored['qv.workbench'] ?? '{"state":{}}'))) as {
    state: { tabs?: { kind: string }[] };
  };
  const others = (workbench.state.tabs ?? []).filter(tab => tab.kind !== kind).slice(-3);
  const tabs = [...others, { id: kind, kind, title: kind, params }];
  const state = { ...workbench.state, tabs, activeTabId: kind, splitTabId: null };
  await reloadWith(page, { ...stored, 'qv.workbench': JSON.stringify({ state, version: 0 }) });
  await page.getByRole('tabpanel').first().waitFor();
  try {
    for (const name of way)
      await button(name).or(page.getByRole('menuitem', { name })).filter({ visible: true }).first().click({ timeout: 5000 });
  } catch {
    // A server has failed, or an earlier step has merged the branch.
  }
}

/** Without a branch, a pull request and a change, the task would not offer its Git dialogs. Returns its worktree. */
async function giveTaskBranch(): Promise<string> {
  await openTask();
  await button('Create branch').click();
  const branch = await page.getByLabel('Branch name').inputValue();
  await button('Create branch').click();
  await page.getByText('local only').waitFor();
  const worktree = checkoutAt(join(app.folder, `${SAMPLE_FOLDER}-worktrees`, /^\w+-\d+/.exec(branch)![0]));
  worktree.commit('Add notes', { 'notes.md': '# Notes\n' });
  await openTask();
  await button('Create pull request').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Create pull request' }).click();
  await button('Merge').waitFor();
  worktree.write({ 'notes.md': '# Notes\n\nMore.\n', 'new.txt': 'New.\n' });
  return worktree.folder;
}

test(`random use raises no uncaught error and breaks no screen (seed ${SEED})`, { timeout: RUN_MS + 240_000 }, async () => {
  const steps: string[] = [];
  const faults: string[] = [];
  const note = (fault: string) => faults.push(`${fault}\nafter: ${steps.slice(-8).join('; ')}`);
  page.on('console', message => message.text().startsWith('View crashed') && note(message.text().slice(0, 900)));

  const screens = screensToVisit(await giveTaskBranch())
    .map(screen => ({ screen, place: random() }))
    .toSorted((a, b) => a.place - b.place);
  const end = Date.now() + RUN_MS;
  for (let round = 0; round < screens.length || Date.now() < end; round++) {
    const { screen } = screens[round % screens.length]!;
    steps.push(`show ${JSON.stringify(screen)}`);
    await showScreen(screen);
    const leave = Date.now() + VISIT_MS;
    for (let i = 0; i < 3 || Date.now() < leave; i++) {
      upsetServer();
      // A step may reload the page during the next one, or open a window that blocks the page's input.
      steps.push(await Promise.race([act().catch(String), sleep(STEP_MS).then(() => 'no answer')]));
      await sleep(random() * 40);
      uncaught.splice(0).forEach(note);
    }
  }

  const unanswered = steps.filter(step => step === 'no answer').length;
  console.log(`${steps.length} steps, ${unanswered} without answer, ${clicked.size} different controls. Dialogs:`, dialogsSeen);
  const log = await readFile(join(app.dataDir, 'logs/main.log'), 'utf8').catch(() => '');
  expect.soft(log).not.toMatch(/uncaughtException|unhandledRejection|render-process-gone/);
  expect(faults).toEqual([]);
  expect(clicked.size).toBeGreaterThan(screens.length);
});
