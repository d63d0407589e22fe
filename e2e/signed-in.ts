// The app, signed in to a stand-in of each project server, for the tests of the file that imports it.
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect } from 'vitest';
import { startModel, type Model } from '../dev/agents/model/model.js';
import { prepareHome, type ToolId } from '../dev/agents/tools.js';
import { startStandIn, type StandIn } from '../dev/server/stand-in.js';
import { prepareSignedIn } from '../dev/sessions.js';
import { reloadWith } from '../dev/stored-values.js';
import { TestApp, until } from '../dev/test-app.js';
import { logIn } from './log-in.js';

export let desktop: StandIn;
export let v4: StandIn;
export let app: TestApp;
/** The workbench. */
export let page: Page;
/** The scripted model that the tools of `withAgents` use. */
export let model: Model;

/** The app's folder, which is also its home, already exists. Variables that are added to `env` reach the app. */
type Preparation = (env: Record<string, string>) => unknown;
const preparations: Preparation[] = [];

/** Call it at the top of a test file, for what must exist when the app starts. */
export const beforeStart = (prepare: Preparation) => void preparations.push(prepare);

/**
 * Call it at the top of a test file. The app then finds these real agent tools, which use `model`.
 * `trusted` names the folders, relative to the app's, in which no tool asks "Do you trust this folder?".
 */
export function withAgents(tools: readonly ToolId[], { trusted = [] }: { trusted?: string[] } = {}): void {
  beforeStart(async env => {
    model = await startModel();
    const [home, path] = [app.folder, app.env['PATH']!];
    const folders = [home, ...trusted.map(folder => join(home, folder))];
    // As on a desktop, the tools are only in the search path of a login shell.
    Object.assign(env, await prepareHome(tools, { home, path, modelUrl: model.url, trusted: folders }), { PATH: path });
  });
  afterAll(() => model.close());
}

let sample = false;

/** Call it at the top of a test file. The servers then have the demo's data in place of the small test data. */
export function withSampleData(): void {
  sample = true;
}

/** The first start on a computer may have to install agent tools. */
const START_LIMIT_MS = 300_000;

beforeAll(async () => {
  [desktop, v4] = await Promise.all([startStandIn({ kind: 'desktop', sample }), startStandIn({ kind: 'v4', sample })]);
  const env = { QV_LIVE_SERVER_URL: v4.url };
  app = await TestApp.prepare({ env });
  await prepareSignedIn(app.dataDir, desktop.url, v4.url);
  for (const prepare of preparations) await prepare(env);
  await app.restart();
  page = await app.page('/index.html');
  await isReady();
}, START_LIMIT_MS);
afterAll(async () => {
  await app.stop();
  await Promise.all([desktop.close(), v4.close()]);
});
beforeEach(() => {
  desktop.reset();
  v4.reset();
});

export const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
export const openTabs = () => page.getByRole('tablist', { name: 'Open tabs' }).getByRole('tab').allInnerTexts();

/** Waits until the page has its projects and the user's tasks. Before that, it may still store values, or use up a rule of the test. */
async function isReady(): Promise<void> {
  await button(/^Alpha/).waitFor();
  await until('the inbox to load my tasks', () => page.evaluate(() => 'qv.inbox.tasks' in qvStored));
  // Home starts with the focus in its message box, where shortcuts of one letter would only type.
  await page.evaluate(() => document.querySelector<HTMLElement>('[data-chat-composer]:focus')?.blur());
}

/** The page reloads itself. Playwright's reload is the browser's, which would ask first while a program runs. */
export const reloadPage = () => Promise.all([page.waitForEvent('load'), page.evaluate(() => location.reload())]);

/** Starts the workbench with these stored values and no others. */
export async function startAnew(stored: Record<string, string> = {}): Promise<void> {
  await reloadWith(page, stored, { alone: true });
  await isReady();
}

/** Ends the app and starts it again with the same data. `page` is a new one afterwards. */
export async function restartApp(): Promise<void> {
  app.process.kill();
  await app.ended();
  await startAppAgain();
}

/** For an app that has ended. `page` is a new one afterwards. */
export async function startAppAgain(): Promise<void> {
  await app.restart();
  await findWorkbench();
}

/** For a workbench that was opened again, as after a crash or a sign-in. `page` is a new one afterwards. */
export async function findWorkbench(): Promise<void> {
  page = await app.page('/index.html');
  await isReady();
}

/** The server forgets the session, and the user signs in again. `page` is a new one afterwards. */
export async function endSession(email = 'ann.lee@quorvel.test'): Promise<void> {
  desktop.endSessions();
  await page.evaluate(() => window.qv.api({ path: '/settings/api/my-profile', source: 'qd' })).catch(() => {}); // the window closes
  const signIn = await app.page('/signin.html');
  await signIn.getByRole('button', { name: 'Trouble signing in?' }).dispatchEvent('click');
  await logIn(app, desktop, email);
  await findWorkbench();
}

/** Opens task 4 in these tabs. The first is in front, and the second, if there is one, beside it. */
export function openTask(source: 'qd' | 'v4' = 'qd', ids: [string, string?] = ['task']): Promise<void> {
  const tabs = ids.map(id => ({ id, kind: 'task', title: 'Task', params: { taskId: 4, source } }));
  const state = { tabs, activeTabId: ids[0], splitTabId: ids[1] ?? null, rightCollapsed: true };
  return startAnew({ 'qv.workbench': JSON.stringify({ state, version: 0 }) });
}

export async function goTo(project: 'Alpha' | 'Beta' | 'Vega'): Promise<void> {
  await button(/^(Alpha|Beta|Vega)/).click();
  await page.getByRole('menuitemradio', { name: project }).click();
}

/** Picks an option of the select field with this name. */
export async function choose(field: string, option: string): Promise<void> {
  await page.getByRole('combobox', { name: field, exact: true }).click();
  await page.getByRole('option', { name: option, exact: true }).click();
}

/** Sends real key presses, in xdotool's names, as the browser itself uses some of these keys. */
export const press = (...keys: string[]) => app.xdotool('key', ...keys);

export const hasFocus = (at: Locator) => at.evaluate(element => element === document.activeElement);

/** Tab may have left the page, which then does not see the next key. */
const TAB_LIMIT_MS = 10_000;

/** xdotool ends before the page has seen its key, so this waits until the focus has moved. */
async function pressTab(key: string): Promise<void> {
  const watch = await page.evaluateHandle(
    limit => ({
      arrived: new Promise(resolve => {
        addEventListener('keydown', event => event.key === 'Tab' && setTimeout(resolve), {
          capture: true,
          signal: AbortSignal.timeout(limit),
        });
        setTimeout(resolve, limit);
      }),
    }),
    TAB_LIMIT_MS,
  );
  await press(key);
  await watch.evaluate(({ arrived }) => arrived);
}

/** Presses Tab until the control has the focus. */
export async function tabTo(at: Locator, key: 'Tab' | 'shift+Tab' = 'Tab'): Promise<void> {
  for (let i = 0; i < 60 && !(await hasFocus(at)); i++) await pressTab(key);
  expect(await hasFocus(at)).toBe(true);
}
