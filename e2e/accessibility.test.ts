// Every screen with the demo's data: axe-core finds nothing critical, and the keyboard reaches every control.
import axe from 'axe-core';
import { afterAll, expect, test } from 'vitest';
import { createSampleProject, type SampleProject } from '../dev/demo/sample-project.js';
import { app, beforeStart, button, page, startAnew, withSampleData } from './signed-in.js';

let project: SampleProject;
withSampleData();
beforeStart(async env => {
  project = await createSampleProject({ home: app.folder, dataDir: app.dataDir });
  Object.assign(env, project.env);
});
afterAll(() => project.hub.close());

interface Screen {
  kind: string;
  params?: object;
  stored?: Record<string, string>;
  /** What the user does, or waits for, once it is open. */
  act?: () => Promise<unknown>;
}

const PLAIN_KINDS = ['home', 'inbox', 'automations', 'repos', 'mywork', 'todos', 'tasks', 'board', 'threads', 'wiki'];
const BOARD_MODES = ['workspaces', 'tasks', 'reports'];
const SECTIONS = ['general', 'theme', 'account', 'accounts', 'agents', 'folders', 'integrations', 'storage', 'shortcuts'];

const SCREENS: [string, Screen][] = [
  ...PLAIN_KINDS.map((kind): [string, Screen] => [kind, { kind }]),
  ['task', { kind: 'task', params: { taskId: 8 } }],
  ['wiki-page', { kind: 'wiki-page', params: { docId: 1 } }],
  ['terminal', { kind: 'terminal', act: () => page.locator('.xterm :focus').waitFor({ state: 'attached' }) }],
  ['web', { kind: 'web', params: { path: '/' } }],
  ['preview', { kind: 'preview', params: { mode: 'web', url: 'http://localhost:2/' }, act: () => button('Try again').waitFor() }],
  ['details', { kind: 'board', act: () => page.getByText('Totals are off by a cent').first().click() }],
  ...BOARD_MODES.map((mode): [string, Screen] => [`agents-${mode}`, { kind: 'agents', stored: { 'qv.agentBoard.mode': mode } }]),
  ...SECTIONS.map((section): [string, Screen] => [`settings-${section}`, { kind: 'settings', params: { section } }]),
];

const hasLoaded = () => page.waitForFunction(() => !document.querySelector('[aria-busy=true]'));

async function open({ kind, params, stored, act }: Screen): Promise<void> {
  const state = { tabs: [{ id: kind, kind, title: kind, params }], activeTabId: kind };
  await startAnew({ 'qv.workbench': JSON.stringify({ state, version: 0 }), ...stored });
  await hasLoaded();
  await act?.();
  await hasLoaded();
}

async function criticalFindings(): Promise<string[]> {
  await page.evaluate(axe.source);
  // Contrast takes most of axe's time, and is never rated critical.
  const options: axe.RunOptions = {
    iframes: false,
    resultTypes: ['violations'],
    rules: { 'color-contrast': { enabled: false } },
  };
  const { violations } = await page.evaluate(given => (window as unknown as { axe: typeof axe }).axe.run(given), options);
  return violations
    .filter(({ impact }) => impact === 'critical')
    .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`));
}

const ROLES = ['button', 'link', 'checkbox', 'radio', 'switch', 'tab', 'combobox', 'slider', 'menuitem'];
const CONTROLS = ['button', 'a[href]', 'input', 'select', 'textarea', 'summary', ...ROLES.map(role => `[role=${role}]`)].join();
/** Each of these is one stop of the Tab key and has keys of its own, so what is in it counts once Tab has got there. */
const GROUPS = '[role=radiogroup], [role=tablist], [role=grid], [role=treegrid], [role=tree], [role=listbox]';

/** The controls that are left when Tab has gone once round the window. */
async function unreachedControls(): Promise<string[]> {
  // A toast hands the focus back to where it came from, so Tab would circle for as long as one is shown.
  await page.evaluate(() => {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync('[data-sonner-toaster] { display: none !important }');
    document.adoptedStyleSheets.push(sheet);
  });
  const walk = await page.evaluateHandle(
    ({ controls }) => {
      const wanted = [...document.querySelectorAll(controls)].filter(
        control =>
          control.checkVisibility({ visibilityProperty: true }) && !control.closest(':disabled, [inert], [aria-hidden=true]'),
      );
      const reached = new Set<Element>();
      document.addEventListener('focusin', event => reached.add(event.target as Element));
      // Two stops of the test's own mark both ends, so that the focus never leaves the page.
      const [first, last] = [document.createElement('button'), document.createElement('button')];
      document.body.prepend(first);
      document.body.append(last);
      last.addEventListener('keydown', event => event.preventDefault());
      first.focus();
      return { wanted, reached, last };
    },
    { controls: CONTROLS },
  );
  const hasEnded = () => walk.evaluate(({ last }) => document.activeElement === last);
  for (let round = 0; round < 20 && !(await hasEnded()); round++) {
    if (await page.locator('.xterm :focus').count()) await page.keyboard.press('Control+F6');
    await Promise.all(Array.from({ length: 20 }, () => page.keyboard.press('Tab')));
  }
  expect(await hasEnded(), 'Tab gets to the end of the window').toBe(true);
  return walk.evaluate(({ wanted, reached }, groups) => {
    const entered = new Set([...reached].flatMap(stop => stop.closest(groups) ?? []));
    return wanted
      .filter(control => control.isConnected && !control.matches(':disabled')) // it may have gone or be busy by now
      .filter(control => !reached.has(control) && !entered.has(control.closest(groups)!))
      .map(control => control.ariaLabel ?? control.outerHTML);
  }, GROUPS);
}

test.each(SCREENS)('%s: nothing critical, all within reach', async (_name, screen) => {
  await open(screen);
  expect.soft(await criticalFindings()).toEqual([]);
  expect(await unreachedControls()).toEqual([]);
});
