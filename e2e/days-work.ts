// The steps of a day's work on the demo's sample project, with real git, gh and Claude Code. Each step checks its result and
// builds on the steps before it, but opens its own screen, so that a test may restart the app between two steps.
// They belong in one test, as the stand-in servers forget everything between tests.
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { afterAll, expect } from 'vitest';
import { USAGE } from '../dev/agents/model/wire.js';
import { SAMPLE_FOLDER, createSampleProject, type SampleProject } from '../dev/demo/sample-project.js';
import { FOUND_BUG, teachTaskScripts } from '../dev/demo/task-scripts.js';
import { checkoutAt } from '../dev/github/checkout.js';
import { app, beforeStart, button, choose, desktop, model, page, press, withAgents } from './signed-in.js';
import { approveUntil, screenOf } from './terminal.js';

export const TITLE = 'Greet our customers';
const KEY = 'ALP-9';
const BRANCH = `${KEY}-greet-our-customers`;
export const REQUEST = 'Add a task to greet our customers';
const HANDOFF = new RegExp(`handed ${KEY} to you: Ready for QA`);
/** What the agent adds to the page. */
const NEW_LINE = `<li>${TITLE}</li>`;
/** For whatever needs an agent tool or the collector. */
const SLOW = { timeout: 90_000 };

let sample: SampleProject;

/** Call it at the top of a test file. */
export function withSampleProject(): void {
  withAgents(['claude'], { trusted: [SAMPLE_FOLDER] });
  beforeStart(async env => {
    sample = await createSampleProject({ home: app.folder, dataDir: app.dataDir });
    Object.assign(env, sample.env);
    teachTaskScripts(model, sample.url);
  });
  afterAll(() => sample.hub.close());
}

const task = () => desktop.world.tasks.find(({ title }) => title === TITLE)!;
const comments = () => desktop.world.comments.where(({ task_id }) => task_id === task().id).map(({ body }) => body);
export const worktree = () => checkoutAt(join(`${sample.checkout.folder}-worktrees`, KEY), sample.env);

const gitSection = () => page.getByRole('tabpanel').getByRole('region', { name: 'Git', exact: true });
const dialog = () => page.getByRole('dialog');
const click = (within: Locator, name: string) => within.getByRole('button', { name, exact: true }).click();
export const showScreen = (name: string) => page.getByRole('navigation').getByRole('button', { name }).first().click();
const showTab = (name: string) => page.getByRole('tablist', { name: 'Open tabs' }).getByRole('tab', { name }).last().click();
const agentSaid = (text: string) => model.requests.some(({ answer }) => JSON.stringify(answer).includes(text));

export async function askChatForTask(): Promise<void> {
  await showScreen('Home');
  const box = page.getByRole('textbox', { name: 'Message', exact: true });
  for (const text of ['/ask', REQUEST]) {
    await box.fill(text);
    await box.press('Enter');
  }
  await page.getByRole('group', { name: 'Approval: create task' }).waitFor(SLOW);
  expect(task()).toBeUndefined();
  await button('Allow once').click();
  await page.getByRole('tabpanel').getByText('I am a scripted stand-in').waitFor(SLOW);
  await button(/^Worked for/).waitFor(SLOW);
  expect(task()).toMatchObject({ assign_to: 7 });
  await page.getByRole('region', { name: 'Live changes' }).getByRole('button', { name: TITLE }).click();
  await button('Start agent').waitFor();
}

/** Ends while the agent asks whether it may edit the page. */
export async function startAgent(): Promise<void> {
  await showTab(TITLE);
  await button('Start agent').click();
  await page.getByRole('option', { name: 'Claude Code' }).click();
  await expect.poll(() => screenOf(), SLOW).toContain('Do you want to make this edit');
  expect(worktree().git('branch', '--show-current')).toBe(BRANCH);
}

/** The agent changes the page, comments, and shows its worktree in the preview. */
export async function letAgentWork(): Promise<void> {
  await showTab('Work #');
  await approveUntil(() => agentSaid('The rest is yours'));
  expect(worktree().git('status', '--short')).toBe(' M index.html');
  expect(sample.checkout.git('status', '--short')).toBe('');
  expect(comments()).toEqual([expect.stringContaining('now leads the news')]);
  await (await app.page(sample.url)).getByText(TITLE).waitFor();
}

export async function seeSessionOnBoard(): Promise<void> {
  const answers = model.requests.filter(({ side, prompt }) => !side && prompt.startsWith('Read your full brief')).length;
  const session = () => desktop.world.agentSessions.find(({ task_id }) => task_id === task().id);
  await expect.poll(session, SLOW).toMatchObject({
    branch: BRANCH,
    tokens_input: answers * USAGE.input,
    tokens_output: answers * USAGE.output,
    tokens_cache_read: answers * USAGE.cacheRead,
    tokens_cache_write: answers * USAGE.cacheWrite,
  });
  await showScreen('Agent Board');
  await page.getByRole('radio', { name: 'Tasks' }).click();
  const tokens = answers * (USAGE.input + USAGE.output + USAGE.cacheRead + USAGE.cacheWrite);
  const row = page.locator(`[data-session="${session()!.uuid}"]`).filter({ hasText: TITLE });
  await row.getByTitle(`${tokens.toLocaleString('en-US')} tokens`).waitFor(SLOW);
}

export async function reviewAndCommit(): Promise<void> {
  await showTab(TITLE);
  await gitSection().getByText('1 uncommitted').waitFor();
  await click(gitSection(), 'Changes');
  await dialog().getByRole('region', { name: 'index.html' }).getByText(NEW_LINE).waitFor();
  await click(dialog(), 'Close');
  await click(gitSection(), 'Commit');
  await dialog().getByText('1 of 1 file chosen').waitFor();
  await click(dialog(), 'Commit');
  await gitSection().getByText(`${KEY}: ${TITLE}`).waitFor();
  expect(worktree().git('show', 'HEAD')).toContain(NEW_LINE);
}

export async function openPullRequest(): Promise<void> {
  await showTab(TITLE);
  await click(gitSection(), 'Create pull request');
  await click(dialog(), 'Create pull request');
  await gitSection().getByRole('group', { name: 'Pull request' }).waitFor();
  expect(sample.origin.pulls).toMatchObject([{ head: BRANCH, state: 'OPEN', headCommit: worktree().git('rev-parse', 'HEAD') }]);
  await expect.poll(() => comments().at(-1)).toContain('Opened pull request #1');
}

export async function handToSelfForQa(): Promise<void> {
  await showTab(TITLE);
  // The tab that was active until now may have such a button too.
  await click(page.getByRole('tabpanel').getByRole('region', { name: 'Wiki', exact: true }), 'Hand off');
  await choose('Handoff state', 'Ready for QA');
  await choose('Next person', 'Ann Lee');
  await dialog().getByLabel('What was done').fill('The page greets its customers.');
  await dialog().getByLabel('Next step').fill('Try it in the preview.');
  await click(dialog(), 'Hand off');
  await dialog().waitFor({ state: 'detached' });
  await showScreen('Inbox');
  await handoffRow().waitFor({ timeout: 90_000 }); // the app looks for handoffs once a minute
}

export const handoffRow = () => page.getByRole('listitem').filter({ has: page.locator('[data-list-row]'), hasText: HANDOFF });

/** The QA agent starts from the inbox, uses the preview, and creates a defect of the task and a new task with a picture. */
async function letQaAgentTest(): Promise<void> {
  await showScreen('Inbox');
  await handoffRow().hover();
  await click(handoffRow(), 'Row actions');
  await page.getByRole('menuitem', { name: 'Pick up with agent' }).click();
  await page.getByText(`QA Agent started on ${KEY}`).waitFor();
  await approveUntil(async () => {
    await showTab('QA #');
    return agentSaid('The test is over');
  });
  const bug = desktop.world.tasks.find(({ title }) => title.includes(FOUND_BUG))!;
  expect(bug.message).toContain('The font for the PDF is missing.');
  const [picture] = desktop.world.files.where(({ task_id }) => task_id === bug.id);
  expect(picture?.bytes.toString('latin1', 1, 4)).toBe('PNG');
  await showTab(TITLE);
  await page.getByRole('tabpanel').getByRole('region', { name: 'Defects' }).getByText(FOUND_BUG).waitFor();
}

export async function merge(): Promise<void> {
  await showTab(TITLE);
  await click(gitSection(), 'Merge');
  await click(dialog(), 'Merge');
  await gitSection().getByText('Merged', { exact: true }).waitFor();
  expect(await sample.origin.git('show', 'main:index.html')).toContain(NEW_LINE);
}

async function seeMergeInGitSync(): Promise<void> {
  await showScreen('Git Sync');
  const rowOf = (branch: string | RegExp) => page.getByRole('row', { name: branch }).first().ariaSnapshot();
  await expect.poll(() => rowOf(BRANCH), SLOW).toContain('Merged');
}

/** With the keyboard, and although agents are still running. */
export async function quit(): Promise<void> {
  await app.answer('zenity', 'Quit anyway');
  await press('ctrl+q');
  expect(await app.ended()).toBe(0);
  await expect.poll(() => app.processes()).toEqual([]);
}

/** In this order. `quit` can follow any of them. */
export const DAYS_WORK = [
  askChatForTask,
  startAgent,
  letAgentWork,
  seeSessionOnBoard,
  reviewAndCommit,
  openPullRequest,
  handToSelfForQa,
  letQaAgentTest,
  merge,
  seeMergeInGitSync,
];
