// The workspace board with a real agent: its session is found, resumed and forked, and its card is moved.
import { cpSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { writeTranscript } from '../dev/agents/transcripts.js';
import { shop, withShop } from './shop.js';
import {
  app,
  beforeStart,
  button,
  desktop,
  hasFocus,
  model,
  openTabs,
  openTask,
  page,
  press,
  reloadPage,
  startAnew,
  withAgents,
} from './signed-in.js';
import { step } from './step.js';
import { openSettings } from '../src/main/settings.js';
import { enter, exitClaude, panes, screenOf, shows, startWithTerminal, type } from './terminal.js';

const SLOW = { timeout: 300_000 };
const PATIENT = { timeout: 90_000 };
const FORK_NOTE = 'Still running elsewhere, so this continues it as a new session.';
const SECOND = 'acct-0123456789ab';
const region = (name: string) => page.getByRole('region', { name, exact: true });
const card = (name: string, within: Locator = page.locator('body')) => within.getByRole('article', { name, exact: true });

async function drag(from: Locator, to: Locator, meanwhile?: () => Promise<void>): Promise<void> {
  await from.getByRole('heading').hover();
  await page.mouse.down();
  const { x, y } = (await to.boundingBox())!;
  await page.mouse.move(x + 60, y + 20, { steps: 8 });
  await expect.poll(() => to.getAttribute('class')).toContain('outline-ring');
  await meanwhile?.();
  await page.mouse.up();
}

withAgents(['claude'], { trusted: ['shop'] });
withShop();
beforeStart(() => {
  // An idle agent asks for attention after a minute, which on a busy computer is in the middle of the test.
  const file = join(app.folder, '.claude.json');
  const config = JSON.parse(readFileSync(file, 'utf8')) as object;
  writeFileSync(file, JSON.stringify({ ...config, messageIdleNotifThresholdMs: SLOW.timeout }));

  const dir = join(app.folder, 'second-login');
  cpSync(join(app.folder, '.claude'), dir, { recursive: true });
  // A saved login uses its own key, whatever the shell's variables are.
  writeFileSync(join(dir, '.claude.json'), JSON.stringify({ ...config, primaryApiKey: 'scripted' }));
  openSettings(join(app.dataDir, 'settings.json')).set({ agentAccounts: [{ id: SECOND, kind: 'claude', label: 'Second', dir }] });
});

test('a session opens its tab, is resumed after its end, and is forked while it works', SLOW, async () => {
  step('an agent starts');
  model.on('Read your full brief', { say: 'The login is mended.' });
  model.on('Keep going', { wait: 240_000 }, { say: 'Done.' });
  model.on('A word aside', { say: 'Heard it.' });
  desktop.world.tasks.need(4).agent_profile_id = 1;
  await openTask();
  await button('More agents').waitFor();
  await button('Start agent').click();
  await shows('The login is mended.');

  const workspace = card('ALP-4-fix-login');
  const resumed = page.getByRole('complementary', { name: 'Details' }).locator('.xterm textarea');
  async function goOn(screen: string, resume: Locator, { fork }: { fork: boolean }): Promise<void> {
    await button(screen).click();
    await resume.click(PATIENT);
    await expect.poll(() => hasFocus(resumed)).toBe(true);
    await shows('The login is mended.');
    expect(await page.getByText(FORK_NOTE).isVisible()).toBe(fork);

    if (!fork) await exitClaude();
    await button('Home').click();
    await resumed.waitFor({ state: 'detached' });
    await button(screen).click();
    await shows(fork ? 'The login is mended.' : 'process exited');
    expect(await hasFocus(resumed), 'what is typed on the screen that comes back is not for the agent').toBe(false);
    await button('Stop and close').click();
    await expect.poll(() => hasFocus(page.locator('body'))).toBe(false);
  }
  step('its session opens its tab, and is resumed after its end');
  const session = workspace.getByRole('listitem').getByRole('button');
  await button('Agent Board').click();
  await card('ALP-4-fix-login', region('In progress')).getByRole('img', { name: 'Idle' }).waitFor(PATIENT);
  await workspace.getByText('ALP-4 Fix login', { exact: true }).waitFor();
  await session.click();
  await page.getByRole('tab', { name: 'Work #4', selected: true }).waitFor();
  await panes().first().click();
  await exitClaude();
  await goOn('Agent Board', session, { fork: false });

  step('the session goes on in a terminal');
  await workspace.getByRole('button', { name: 'Open a terminal here' }).click();
  await panes().first().click();
  // As a start link does in the user's own terminal.
  await enter(`claude --continue --settings ${join(app.dataDir, 'agent-hooks/claude-settings.json')}`);
  await shows('The login is mended.');
  // The agent would take an Enter that arrives with the text as a pasted line break.
  await type('Keep going');
  await shows('Keep going');
  await press('Return');
  await expect.poll(() => model.requests.some(({ prompt }) => prompt.includes('Keep going')), PATIENT).toBe(true);
  await button('Agent Board').click();
  const working = workspace.getByRole('listitem').filter({ has: page.getByRole('img', { name: 'Working' }) });
  await working.waitFor(PATIENT);

  step('it is forked while it works');
  // The screen reads its list only once, so the session has to be on the server first, with its task.
  await expect.poll(() => desktop.world.agentSessions.where(({ task_id }) => task_id === 4).length, PATIENT).toBeGreaterThan(0);
  await goOn('AI Threads', button('Resume in the right pane'), { fork: true });
  await goOn('Agent Board', working.getByRole('button'), { fork: true });

  step('the fork answers for itself');
  await working.getByRole('button').click();
  await shows('The login is mended.');
  await type('A word aside');
  await shows('A word aside');
  await press('Return');
  await shows('Heard it.');
  const fork = workspace.getByRole('listitem').filter({ has: page.getByRole('img', { name: 'Idle' }) });
  await fork.getByRole('button').click(PATIENT);
  await page.getByText(FORK_NOTE).waitFor({ state: 'detached' });
  await shows('Heard it.');
  const resumedAgents = (await app.processes()).filter(command => command.includes(' --resume '));
  expect(resumedAgents, 'the fork goes on in its own terminal').toHaveLength(1);
  expect(resumedAgents[0], "it has the task's tools").toContain('/quorvel-claude.json');
});

test('a card is moved and pinned, even during a poll, and keeps its place after a reload', SLOW, async () => {
  writeTranscript(app.folder, { cwd: shop().folder, branch: 'main', title: 'Tidy the cart' });
  await button('Agent Board').click();
  await card('main', region('In progress')).waitFor(PATIENT);
  await drag(card('main'), region('Todo'), async () => {
    const total = await page.getByText(/^\d+ total$/).innerText();
    writeTranscript(app.folder, { cwd: shop().folder, branch: 'newer', title: 'Something else' });
    await page.getByText(total).waitFor({ state: 'detached', ...PATIENT });
    expect(await card('newer').count()).toBe(0);
  });
  await card('newer').waitFor();

  await card('main', region('Todo')).focus();
  await press('space');
  await page.getByText('main is over Todo.').waitFor({ state: 'attached' });
  await press('Right');
  await page.getByText('main is over In progress.').waitFor({ state: 'attached' });
  await press('space');
  await expect.poll(() => hasFocus(card('main', region('In progress')))).toBe(true);

  await press('space');
  await page.getByText('main is over In progress.').last().waitFor({ state: 'attached' });
  await press('Up');
  await page.getByText('main is over Pinned.').waitFor({ state: 'attached' });
  await press('space');
  await region('Pinned').getByRole('button').waitFor();
  await reloadPage();
  await region('Pinned').getByRole('button', { name: 'main' }).click();
  await card('main').getByRole('button', { name: 'Open a terminal here' }).click();
  await panes().first().click();
  await expect.poll(() => screenOf()).not.toBe('');
  await enter('cat cart.txt');
  await shows(/^one$/m);
});

test('what is typed right after a session was chosen goes to the agent, even on a page that has just loaded', SLOW, async () => {
  writeTranscript(app.folder, { cwd: shop().folder, branch: 'typed', title: 'Count the stock' });
  const tabs = [{ id: 'agents', kind: 'agents', title: 'Agent Board' }];
  await startAnew({ 'qv.workbench': JSON.stringify({ state: { tabs, activeTabId: 'agents' }, version: 0 }) });
  await card('typed').getByRole('listitem').getByRole('button').click(PATIENT);
  await type('what is in it');
  expect(await openTabs(), 'no letter has opened a screen').toEqual(['Agent Board']);
  await expect.poll(() => hasFocus(panes().locator('textarea'))).toBe(true);
});

test('a session that ran under another login continues under that login', SLOW, async () => {
  model.on('Who pays', { say: 'The second login.' });
  await startWithTerminal({ toolId: 'claude', account: SECOND, cwd: shop().folder });
  await shows('shortcuts');
  await panes().first().click();
  await type('Who pays');
  await shows('Who pays');
  await press('Return');
  await shows('The second login.');
  await button('Agent Board').click();
  await card('main').getByRole('button', { name: 'Who pays' }).click(PATIENT);
  await shows('The second login.');
});
