// The Agent Board's Tasks and Reports modes, on the sample data.
import { beforeEach, expect, test } from 'vitest';
import { Clock } from '../dev/server/core/clock.js';
import { addSample } from '../dev/server/data/sample.js';
import { beforeStart, button, desktop, goTo, hasFocus, openTabs, page, reloadPage, startAnew } from './signed-in.js';

beforeStart(env => void (env['LC_TIME'] = 'de_DE.UTF-8'));

const BOARD = { path: '/agent-board/api/board' };
const REPORTS = { path: '/agent-board/api/reports' };
const WAITING = 'Requests with an empty subject disappear';

const region = (name: string) => page.getByRole('region', { name, exact: true });
const rows = (within = page.locator('body')) => within.locator('[data-session-row]');
const mode = (name: string) => page.getByRole('radio', { name, exact: true });
/** As a poll does, without a mouse move or a key press. */
const loadAgain = () => button('Refresh').dispatchEvent('click');

function openBoard(shown: string): Promise<void> {
  const state = { tabs: [{ id: 'agents', kind: 'agents', title: 'Agent Board' }], activeTabId: 'agents', rightCollapsed: true };
  return startAnew({ 'qv.agentBoard.mode': shown, 'qv.workbench': JSON.stringify({ state, version: 0 }) });
}

async function choose(field: string, option: string): Promise<void> {
  await page.getByRole('combobox', { name: field, exact: true }).click();
  await page.getByRole('option', { name: option }).click();
}

beforeEach(() => addSample(desktop.world, new Clock()));

test('the summary leads to the waiting session, which keeps the focus and stays open when a new board moves it', async () => {
  await openBoard('tasks');
  await page.getByRole('textbox', { name: 'Search sessions' }).fill('nothing like it');
  await page.getByText('No session matches "nothing like it".').waitFor();
  await button('Go to the waiting session').click();
  const row = rows().and(page.getByRole('button', { name: new RegExp(WAITING), expanded: true }));
  await expect.poll(() => hasFocus(row)).toBe(true);
  await page.keyboard.press('End');
  await expect.poll(() => hasFocus(rows(region('To tidy up')).last())).toBe(true);
  await page.keyboard.press('Home');
  await expect.poll(() => hasFocus(row)).toBe(true);

  // It will be far below the rows that a group shows at first.
  const waiting = desktop.world.agentSessions.find(({ status }) => status === 'needs_attention')!;
  Object.assign(waiting, { status: 'done', last_event_at: new Clock().iso(-12) });
  await loadAgain();
  await region('Needs you').waitFor({ state: 'detached' });
  await expect.poll(() => hasFocus(row)).toBe(true);
  await expect.poll(() => rows(region('Done')).count()).toBeGreaterThan(6);

  desktop.reply({ ...BOARD, times: 1 }, 503, { success: false, error: 'Come back later.' });
  await loadAgain();
  await page.getByText('Come back later.').waitFor();
  await expect.poll(() => hasFocus(row)).toBe(true);
});

test('a session without a task is linked to one, after the server has refused a wrong key', async () => {
  await openBoard('tasks');
  const outside = desktop.world.agentSessions.find(({ project_id }) => project_id === null)!;
  await page.locator(`#session-${outside.uuid}`).getByRole('button', { name: 'Link', exact: true }).click();
  const field = page.getByPlaceholder('SHORT-123');
  await field.fill('ALP-999');
  await field.press('Enter');
  await page.getByText('Task not found.').waitFor();
  await field.fill(' ALP-4 ');
  await button('Link task').click();
  await page.getByText('Linked to ALP-4').waitFor();
  await region('Idle').locator(`#session-${outside.uuid}`).getByText('Fix login').waitFor();
});

test('an open handoff leads to its page, the chosen epic is cleared with its project, and v4 gets no requests', async () => {
  await openBoard('tasks');
  const handoff = region('Who has the work').getByRole('listitem').filter({ hasText: 'Download an invoice as PDF' });
  await handoff.getByText('Ready for QA').waitFor();
  expect(await handoff.innerText()).toContain('Ann Lee @ Claude Code to Bo Ray');
  await handoff.getByRole('button', { name: 'Handoff page' }).click();
  await page.getByText('The font is now embedded in the file.').waitFor();
  expect(await openTabs()).toHaveLength(2);

  await page.getByRole('tab', { name: 'Agent Board' }).click();
  await choose('Epic', 'Invoices');
  await region('Needs you').waitFor({ state: 'detached' });
  await goTo('Beta');
  await rows().getByText('Move the staff handbook').waitFor();

  await goTo('Vega');
  await page.getByText('The team Agent Board for v4 projects arrives').waitFor();
  desktop.clearLog();
  await mode('Reports').click();
  await region('Weekly usage').waitFor();
  await expect.poll(() => hasFocus(mode('Reports'))).toBe(true);
  const asked = desktop.log().filter(({ path }) => path === BOARD.path || path === REPORTS.path);
  expect(asked.map(({ query }) => Object.fromEntries(query))).toEqual([{ scope: 'mine', days: '30' }]);
});

test('a budget is saved, and a report stays when the next one cannot be loaded', async () => {
  await openBoard('reports');
  const sonnet = page.getByRole('row').filter({ hasText: 'claude-sonnet-5-5' });
  await sonnet.getByRole('spinbutton').pressSequentially('0,1');
  await sonnet.getByRole('spinbutton').hover();
  await page.mouse.wheel(0, 100);
  await sonnet.getByText(/^Over by/).waitFor();

  desktop.reply({ ...REPORTS, times: 1 }, 503, { success: false, error: 'Come back later.' });
  await choose('Report window', 'Last 7 days');
  await page.getByText('Come back later.').waitFor();
  await page.getByText('Tokens (30d)').waitFor();
  await button('Retry').click();
  await page.getByText('Tokens (7d)').waitFor();

  await reloadPage();
  expect(await sonnet.getByRole('spinbutton').inputValue()).toBe('0.1');
  await sonnet.getByRole('spinbutton').fill('');
  await sonnet.getByRole('spinbutton').blur();
  await sonnet.getByText('Set a budget').waitFor();
});
