// Every screen with the demo's data, and its main dialogs and menus: axe-core finds nothing critical, and the keyboard
// reaches every control.
import axe from 'axe-core';
import type { Locator } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import { createSampleProject, type SampleProject } from '../dev/demo/sample-project.js';
import { TAB_KINDS } from '../ui/src/stores/tabs.js';
import { app, beforeStart, button, choose, hasFocus, page, startAnew, withSampleData } from './signed-in.js';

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
  /** What the user does, or waits for, once the screen is open. */
  act?: () => Promise<unknown>;
}

/** The Agent Board and the settings are listed below, part by part. */
const PLAIN_KINDS = Object.entries(TAB_KINDS).flatMap(([kind, about]) =>
  'title' in about && !['agents', 'settings'].includes(kind) ? kind : [],
);
const BOARD_MODES = ['workspaces', 'tasks', 'reports'];
const SECTIONS = ['general', 'theme', 'account', 'accounts', 'agents', 'folders', 'integrations', 'storage', 'shortcuts'];

/** Every cell can be reached with Tab, so a filter leaves only a few rows. */
async function showShortSpreadsheet(): Promise<void> {
  await page.getByRole('radio', { name: 'Spreadsheet view' }).click();
  await choose('Quick filter', 'Unassigned');
  await page.getByText('Customer accounts').waitFor({ state: 'detached' });
  await page.getByText('Translate the portal').waitFor();
}

const SCREENS: [string, Screen][] = [
  ...PLAIN_KINDS.map((kind): [string, Screen] => [kind, { kind }]),
  ['task', { kind: 'task', params: { taskId: 8 } }],
  ['wiki-page', { kind: 'wiki-page', params: { docId: 1 } }],
  ['terminal', { kind: 'terminal', act: () => page.locator('.xterm :focus').waitFor({ state: 'attached' }) }],
  ['web', { kind: 'web', params: { path: '/' } }],
  // Its failure also shows a toast, which Tab must be able to leave.
  [
    'preview',
    {
      kind: 'preview',
      params: { mode: 'web', url: 'http://localhost:2/' },
      act: () => page.getByText('Could not load the preview').waitFor(),
    },
  ],
  ['spreadsheet', { kind: 'tasks', act: showShortSpreadsheet }],
  ['bulk bar', { kind: 'tasks', act: () => page.getByRole('checkbox', { name: 'Select all in Backlog' }).click() }],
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
  await page.evaluate(axe.source);
}

async function criticalFindings(within = 'html'): Promise<string[]> {
  // Contrast takes most of axe's time, and is never rated critical.
  const options: axe.RunOptions = {
    iframes: false,
    resultTypes: ['violations'],
    rules: { 'color-contrast': { enabled: false } },
  };
  const { violations } = await page.evaluate(
    given => (window as unknown as { axe: typeof axe }).axe.run(given.within, given.options),
    { within, options },
  );
  return violations
    .filter(({ impact }) => impact === 'critical')
    .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`));
}

const ROLES = [
  'button',
  'link',
  'checkbox',
  'radio',
  'tab',
  'combobox',
  'slider',
  'menuitem',
  'menuitemradio',
  'menuitemcheckbox',
];
const CONTROLS = ['button', 'a[href]', 'input', 'select', 'textarea', 'summary', ...ROLES.map(role => `[role=${role}]`)].join();
/** Tab reaches each of these once, and other keys move inside it. What is in it counts as reached with it. */
const GROUPS = '[role=radiogroup], [role=tablist], [role=grid], [role=treegrid], [role=tree], [role=listbox]';

/** The controls that Tab does not reach on its way through the whole window. */
async function unreachedControls(): Promise<string[]> {
  const walk = await page.evaluateHandle(
    ({ controls }) => {
      const wanted = [...document.querySelectorAll(controls)].filter(
        control =>
          control.checkVisibility({ visibilityProperty: true }) &&
          !control.closest(':disabled, [inert], [aria-hidden=true]') &&
          !control.matches('input ~ [aria-label^="Clear "]'), // with the keyboard, the text is deleted instead
      );
      const reached = new Set<Element>();
      document.addEventListener('focusin', event => reached.add(event.target as Element), { capture: true });
      // Two buttons of the test mark both ends, so that the focus never leaves the page.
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
      .filter(control => control.isConnected && !control.matches(':disabled')) // it may have disappeared or be busy by now
      .filter(control => !reached.has(control) && !entered.has(control.closest(groups)!))
      .map(control => control.ariaLabel ?? control.outerHTML);
  }, GROUPS);
}

/** What floats over a screen: a dialog, a popover, a menu, or the list of a select field. */
const LAYER = '[role=dialog], [role=alertdialog], [role=menu], [data-radix-popper-content-wrapper] > [role=listbox]';

interface Opener {
  /** The name of the control that has the focus. */
  from: string | RegExp;
  key?: string;
  /** Typed to find the item of the menu or list that opens a dialog. */
  item?: string;
}

/** By the name of the screen on which they are tried. */
const OPENERS: Record<string, Opener[]> = {
  home: [{ from: /^Access/ }, { from: 'New tab' }, { from: 'Usage' }, { from: /Ann Lee/ }],
  inbox: [{ from: 'Row actions' }, { from: /^Alpha/, item: 'New project' }],
  automations: [{ from: 'New automation', item: 'Daily standup' }],
  tasks: [{ from: 'New task' }, { from: 'Choose columns' }, { from: 'New task', key: 'Control+k' }],
  'bulk bar': [{ from: 'Assign selected tasks' }, { from: 'Delete' }],
  board: [{ from: /^Agents on this task/ }],
  task: [{ from: 'Status' }, { from: 'Start agent' }, { from: 'Link page' }, { from: 'Hand off' }, { from: 'Spin off' }],
  'agents-tasks': [{ from: 'Link' }],
  'settings-agents': [{ from: 'Add agent' }],
};

/** The controls of an open layer that Tab does not reach, or in a menu or list the arrow key. */
async function unreachedIn(layer: Locator): Promise<string[]> {
  const walk = await layer.evaluateHandle((element, controls) => {
    const reached = new Set([document.activeElement]);
    element.addEventListener('focusin', event => reached.add(event.target as Element));
    const wanted = [...element.querySelectorAll(element.role === 'listbox' ? '[role=option]' : controls)].filter(
      control => control.checkVisibility() && !control.closest(':disabled, [aria-disabled=true], [aria-hidden=true]'),
    );
    return { wanted, reached };
  }, CONTROLS);
  const unreached = () =>
    walk.evaluate(async ({ wanted, reached }, groups) => {
      await new Promise(resolve => setTimeout(resolve)); // a menu moves the focus only after the key's event
      const entered = new Set([...reached].flatMap(stop => stop?.closest(groups) ?? []));
      return wanted
        .filter(control => control.isConnected && !reached.has(control) && !entered.has(control.closest(groups)!))
        .map(control => control.ariaLabel ?? control.outerHTML);
    }, '[role=radiogroup], [role=tablist]');
  const keys = (await layer.getAttribute('role'))!.endsWith('dialog') ? ['Tab'] : ['ArrowDown', 'ArrowUp'];
  for (const key of keys) {
    for (let i = 0; i < 40 && (await unreached()).length > 0; i++) await page.keyboard.press(key);
  }
  return unreached();
}

async function tryByKeyboard({ from, key = 'Enter', item }: Opener): Promise<void> {
  const name = `${String(from)} ${key}`;
  const field = page.getByRole('combobox', { name: from, exact: true });
  const control = button(from).or(field).and(page.locator(':enabled')).first();
  await control.press(key);
  if (item) {
    const list = page.getByRole('menu').or(page.getByRole('listbox'));
    await list.waitFor();
    await page.keyboard.type(item);
    await list.locator('[role=menuitem]:focus, [role=option][aria-selected=true]').filter({ hasText: item }).waitFor();
    await page.keyboard.press('Enter');
    await list.waitFor({ state: 'detached' });
  }
  const layer = page.locator(LAYER);
  await layer.and(page.locator(':focus-within')).waitFor();
  await hasLoaded();
  expect.soft(await criticalFindings(LAYER), name).toEqual([]);
  expect.soft(await unreachedIn(layer), name).toEqual([]);
  await layer.press('Escape'); // a tooltip on an icon button would get the key
  await layer.waitFor({ state: 'detached' });
  await expect.poll(() => hasFocus(control), { message: `${name} gets the focus back` }).toBe(true);
}

test.each(SCREENS)('%s: nothing critical, and the keyboard reaches every control', async (name, screen) => {
  await open(screen);
  expect.soft(await criticalFindings()).toEqual([]);
  for (const opener of OPENERS[name] ?? []) await tryByKeyboard(opener);
  expect(await unreachedControls()).toEqual([]);
});
