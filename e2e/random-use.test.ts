// Random clicks and keys on every screen, while the servers lag and fail. The seed fixes the choices but not the timing,
// so a failure names the last steps. A longer run: QV_TEST_SEED=7 QV_TEST_SECONDS=600 npm run test:random
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Failure } from '../dev/server/core/rules.js';
import { sleep } from '../src/system/signal.js';
import { uncaught } from './app.js';
import { app, desktop, page, v4 } from './signed-in.js';

const SEED = Number(process.env['QV_TEST_SEED'] ?? 1);
const RUN_MS = Number(process.env['QV_TEST_SECONDS'] ?? 30) * 1000;
const VISIT_MS = 1500;

const SCREENS = 'tasks task board mywork todos agents repos threads inbox automations wiki settings home'.split(' ');
const KEYS = 'Enter Escape Tab Shift+Tab ArrowDown ArrowUp ArrowLeft ArrowRight Space Home End Delete j k x e c / ?'.split(' ');
const CHORDS = ['Control+k', 'Control+Enter', 'Control+a', 'Control+z'];
// Whatever of them reaches a shell does no harm there.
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

let state = SEED;
/** From 0 to below 1, by a linear congruential generator. */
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

/** A control that the mouse can reach, mostly in the topmost menu or dialog, or else in the screen. */
const findControl = () =>
  page.evaluate(
    ([selector, where, which]) => {
      const layer = [...document.querySelectorAll('[role=dialog], [role=alertdialog], [role=menu], [role=listbox]')].at(-1);
      const area = (where < 0.9 && (layer ?? document.querySelector('[data-testid=main]'))) || document;
      const reachable = [...area.querySelectorAll(selector)].flatMap(control => {
        const { left, top, width, height } = control.getBoundingClientRect();
        const [x, y] = [left + width / 2, top + height / 2];
        const hit = width > 0 ? document.elementFromPoint(x, y) : null;
        if (!hit || !control.contains(hit)) return [];
        const name = ((hit.closest(selector) ?? control).ariaLabel ?? control.textContent).slice(0, 40);
        return /Sign out|Quit|Menu$/.test(name) ? [] : [{ x, y, name }];
      });
      return reachable[Math.floor(which * reachable.length)];
    },
    [CONTROLS, random(), random()] as const,
  );

/** Answers what it did. */
async function act(): Promise<string> {
  const dice = random();
  const control = dice < 0.7 && (await findControl());
  if (control) {
    const how = oneOf([{}, {}, {}, {}, {}, {}, { clickCount: 2 }, { button: 'right' }] as const);
    await page.mouse.click(control.x, control.y, how);
    return `click "${control.name}" ${JSON.stringify(how)}`;
  }
  if (dice > 0.9) {
    const text = oneOf(TEXTS);
    await page.keyboard.insertText(text);
    return `type ${text}`;
  }
  const key = oneOf([...KEYS, ...CHORDS]);
  await page.keyboard.press(key);
  return `press ${key}`;
}

/** Loads the workbench anew, in the middle of whatever it does, with one more tab in front. */
async function showScreen(kind: string): Promise<void> {
  const params = kind === 'task' ? { taskId: oneOf([1, 2, 3, 4, 5]), source: oneOf(['qd', 'qd', 'v4']) } : undefined;
  await page.evaluate(
    tab => {
      const stored = JSON.parse(localStorage.getItem('qv.workbench') ?? '{"state":{},"version":0}');
      const others = (stored.state.tabs ?? []).filter(({ kind }: typeof tab) => kind !== tab.kind).slice(-3);
      Object.assign(stored.state, { tabs: [...others, tab], activeTabId: tab.id, splitTabId: null });
      localStorage.setItem('qv.workbench', JSON.stringify(stored));
      addEventListener('beforeunload', event => event.stopImmediatePropagation(), { capture: true });
    },
    { id: kind, kind, title: kind, params },
  );
  await page.reload();
  await page.getByTestId('main').waitFor();
}

test(`random use raises no uncaught error and breaks no screen (seed ${SEED})`, { timeout: RUN_MS + 240_000 }, async () => {
  const steps: string[] = [];
  const faults: string[] = [];
  const note = (fault: string) => faults.push(`${fault}\nafter: ${steps.slice(-8).join('; ')}`);
  page.on('console', message => message.text().startsWith('View crashed') && note(message.text().slice(0, 900)));

  const end = Date.now() + RUN_MS;
  for (let round = 0; round < SCREENS.length || Date.now() < end; round++) {
    const screen = SCREENS[round % SCREENS.length]!;
    steps.push(`show ${screen}`);
    await showScreen(screen);
    const leave = Date.now() + VISIT_MS;
    for (let i = 0; i < 3 || Date.now() < leave; i++) {
      upsetServer();
      // A step may load the page anew under the next one, or open a window that holds the page's input back.
      steps.push(await Promise.race([act().catch(String), sleep(3000).then(() => 'no answer')]));
      await sleep(random() * 40);
      uncaught.splice(0).forEach(note);
    }
  }

  const log = await readFile(join(app.dataDir, 'logs/main.log'), 'utf8').catch(() => '');
  expect(log).not.toMatch(/uncaughtException|unhandledRejection|render-process-gone/);
  expect(faults).toEqual([]);
  expect(steps.filter(step => step.startsWith('click')).length).toBeGreaterThan(0);
});
