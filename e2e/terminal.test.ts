// Real shells in terminal tabs, with real key presses.
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { sendSignal } from '../src/system/process-groups.js';
import { run } from '../src/system/run.js';
import { until } from '../dev/test-app.js';
import { app, beforeStart, button, hasFocus, openTabs, page, press, reloadPage, startAnew, startAppAgain } from './signed-in.js';
import { enter, panes, screenOf, shows, startWithTerminal, type } from './terminal.js';

const PROFILE = "PS1='ready> '\n";
beforeStart(() => writeFile(join(app.folder, '.profile'), PROFILE));

const PROMPT = /ready>$/;
const inHome = (name: string) => readFile(join(app.folder, name), 'utf8').catch(() => '');
/** The terminals under "Open tabs". */
const sidebarEntries = () =>
  page.getByRole('complementary', { name: 'Sidebar' }).getByRole('button', { name: 'Terminal', exact: true });
const hasKeyboard = (pane: number) => expect.poll(() => hasFocus(panes().nth(pane).locator('textarea'))).toBe(true);

async function openShell(): Promise<void> {
  await startWithTerminal({ cwd: '/no/such/folder' });
  await shows(PROMPT);
}

test('a shell has its size, job control, a pager, the clipboard and a search', async () => {
  await openShell();
  await page.getByRole('toolbar', { name: 'Terminal' }).getByText(app.folder).waitFor();
  const rows = await panes().locator('.xterm-rows > div').count();
  await enter('echo $TERM $TERM_PROGRAM; stty size');
  await shows(`xterm-256color Quorvel\n${rows} `);
  expect(await panes().ariaSnapshot(), 'what a screen reader can read').toContain('xterm-256color Quorvel');

  await enter("sh -c 'echo began; exec sleep 1000'");
  await shows(/^began$/m);
  await press('ctrl+z');
  await shows(/Stopped[^]*ready>$/);
  await enter('clear; fg');
  await shows(/^sh -c/);
  await press('ctrl+c');
  await shows(PROMPT);

  await enter('clear; seq 300 | less');
  await shows(/^1\n2\n[^]*:$/);
  await press('G');
  await shows('300\n(END)');
  await press('q');
  await shows(/^ready>$/);

  // The program gets the keys of the browser and of the window's menu, or nobody does.
  await enter('clear; echo reading; cat -v');
  await shows(/^reading/);
  await press('ctrl+shift+r', 'ctrl+t', 'ctrl+k', 'ctrl+n', 'alt+b', 'F5', 'Return');
  await shows('^T^K^N^[b^[[15~\n^T^K^N^[b^[[15~');
  await press('ctrl+d');
  await shows(PROMPT);

  await page.evaluate(() => navigator.clipboard.writeText(`${'é'.repeat(49)}x\n`.repeat(10_000)));
  await enter('clear; stty -echo; echo pasting; head -c 1000000 | wc -lc; stty echo');
  await shows(/^pasting/);
  await press('ctrl+shift+v');
  await shows(/10000 1000000\nready>$/);

  // One line fills the terminal to the last row that it keeps, as a server's JSON does.
  await enter(`clear; printf '%01000000d need''le %0200000d\\n' 1 2`);
  await shows(/2\nready>$/);
  await press('ctrl+shift+f');
  await type('needles');
  await page.getByText('No results').waitFor();
  await press('BackSpace');
  await expect.poll(async () => (await screenOf()).replaceAll('\n', '')).toContain('needle');
  await panes().click({ button: 'right', position: { x: 300, y: 300 } });
  await page.getByRole('menuitem', { name: 'Copy' }).click();
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('needle');
  await button('Close find').click();
  await hasKeyboard(0);

  // A program that asks for mouse clicks in the oldest format gets six bytes for each.
  await enter(String.raw`clear; stty -icanon -echo; printf '\e[?9hclick'; head -c 6 | od -An -tu1; printf '\e[?9l'; stty sane`);
  await shows(/^click/);
  await panes().click();
  await shows(/27 +91 +77 +32 +\d+ +\d+\nready>$/);

  await enter('kill -9 $$');
  await shows('[process exited with code 137]');
  await page.getByText('Exited (137)').waitFor();
});

/** The middle button pastes what was last selected in any program. */
async function haveSelected(text: string): Promise<void> {
  const keep = 'xclip -selection primary >/dev/null 2>&1';
  expect((await run('sh', ['-c', keep], { env: app.env, input: text })).ok).toBe(true);
}

test('a pasted text does not run, however it is pasted', async () => {
  const text = 'echo pasted\x1b[201~; touch ran\n';
  await page.evaluate(copied => navigator.clipboard.writeText(copied), text);
  await haveSelected(text);
  const ways = {
    key: () => press('ctrl+shift+v'),
    async menu() {
      await panes().click({ button: 'right' });
      await page.getByRole('menuitem', { name: 'Paste' }).click();
    },
    'middle click': () => panes().click({ button: 'middle' }),
    async 'right after a pane was closed'() {
      await press('ctrl+shift+d');
      await hasKeyboard(1);
      await press('ctrl+shift+w', 'ctrl+shift+v');
    },
  };
  await openShell();
  for (const paste of Object.values(ways)) {
    await enter('clear');
    await shows(/^ready>$/);
    await paste();
    await shows(/^ready> echo pasted\[201~; touch ran$/m);
    await press('ctrl+c');
  }

  // A shell that has not written anything yet has not said either that it supports pasting.
  await writeFile(join(app.folder, '.profile'), `until [ -e go ]; do sleep 0.1; done; ${PROFILE}`);
  await press('ctrl+shift+e');
  await hasKeyboard(1);
  await page.evaluate(copied => navigator.clipboard.writeText(copied), `${text}${text}`);
  await press('ctrl+shift+v');
  await page.getByText('The terminal is still starting. Paste again in a moment.').waitFor();
  await haveSelected(text);
  await panes().nth(1).click({ button: 'middle' });
  await shows(/^echo pasted/, panes().nth(1)); // the system shows it until the shell reads it
  await writeFile(join(app.folder, 'go'), '');
  await shows(/ready> echo pasted\[201~; touch ran$/m, panes().nth(1));
  await writeFile(join(app.folder, '.profile'), PROFILE);
  expect(await readdir(app.folder)).not.toContain('ran');
});

test("a program's link that looks like another address shows its real one before it opens", async () => {
  await openShell();
  const link = (url: string, text: string) => String.raw`\e]8;;${url}\e\\${text}\e]8;;\e\\ `;
  const [real, named] = ['https://evil.test/login', 'https://bank.test/login'];
  await enter(`clear; printf '${link(real, named)}\\n${link(real, 'Log in')}\\n'`);
  await shows(`${named}\nLog in\nready>`);
  const clickOn = (text: string) =>
    panes()
      .locator('span', { hasText: text })
      .first()
      .click({ modifiers: ['Control'], force: true });
  await clickOn('Log in');
  await expect.poll(() => app.asked('xdg-open')).toBe(`${real}\n`);
  await clickOn(named);
  await page.getByText('This link leads elsewhere than it says.').waitFor();
  await page.getByText(real, { exact: true }).waitFor();
  expect(await app.asked('xdg-open')).toBe(`${real}\n`);
  await button('Open').click();
  await expect.poll(() => app.asked('xdg-open')).toBe(`${real}\n${real}\n`);
});

test('a terminal beside another tab has the focus only while the user is there', async () => {
  const tabs = [
    { id: 'todos', kind: 'todos', title: 'To-dos' },
    { id: 'terminal', kind: 'terminal', title: 'Terminal' },
  ];
  const state = { tabs, activeTabId: 'todos', splitTabId: 'terminal' };
  await startAnew({ 'qv.workbench': JSON.stringify({ state, version: 0 }) });
  await shows(PROMPT);
  expect(await hasFocus(panes().locator('textarea')), 'it has only been restored').toBe(false);

  const message = page.getByRole('textbox', { name: 'Message', exact: true });
  await panes().click();
  await button('Hide sidebar').click();
  await enter('nice echo sent'); // N is a shortcut of the to-dos
  await shows(/^sent/m);
  await page.getByRole('toolbar', { name: 'Terminal' }).getByRole('button', { name: 'Send' }).click();
  await expect.poll(() => hasFocus(message)).toBe(true);
  await panes().click();
  await hasKeyboard(0);
  await page.getByRole('tab', { name: 'Home' }).click();
  await expect.poll(() => hasFocus(message)).toBe(true);
});

test('a tab has up to six panes, whose programs keep running when they move', async () => {
  await openShell();
  // A row that is drawn again and again, such as a progress bar, stays one row. The terminal answers the query that follows. When
  // the output is replayed, it must not answer again.
  const redraw = String.raw`printf '%*s\r' $COLUMNS 1 $COLUMNS 2 $COLUMNS 3`;
  await enter(String.raw`seq 60000; clear; ${redraw}; printf '\e[6n'; read -rsd R; echo asked; cat > typed`);
  await shows(/^asked/);
  await press('ctrl+shift+d');
  await hasKeyboard(1);
  // What is typed right after a pane was closed goes to the program beside it.
  await press('ctrl+shift+w', 'Down', 'a', 't', 'Down', 'o', 'n', 'c', 'e', 'Return');
  await hasKeyboard(0);
  await shows(/^asked +3\n/);
  for (const [before, keys] of ['d', 'e', 'e', 'd', 'd'].entries()) {
    await press(`ctrl+shift+${keys}`);
    await hasKeyboard(before + 1);
  }
  await press('ctrl+shift+d');
  await page.getByText('A terminal tab holds up to six panes.').waitFor();
  expect([await panes().count(), await button('Split right').isDisabled()]).toEqual([6, true]);

  const { x, y } = (await page.getByRole('separator', { name: 'Resize panes' }).first().boundingBox())!;
  await page.mouse.move(x + 2, y + 5); // the pane beside it begins here
  await page.mouse.down();
  await page.mouse.move(x - 20, y + 5, { steps: 4 });
  await page.mouse.up();
  await hasKeyboard(5);
  for (const from of [panes().last().locator('textarea'), button('Hide details pane')]) {
    await from.focus();
    await sidebarEntries().click();
    await hasKeyboard(5);
  }

  await press('ctrl+alt+Left');
  await hasKeyboard(4);
  await press('ctrl+shift+w');
  await expect.poll(() => panes().count()).toBe(5);
  await hasKeyboard(0);
  await panes().nth(1).click();
  await enter('exit');
  await expect.poll(() => panes().count()).toBe(4);

  await page.getByRole('tab', { name: 'Terminal' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: /split/i }).click();
  await button('Close split view').click();
  await page.getByRole('tab', { name: 'Terminal' }).click();
  await shows(/^asked/);
  await hasKeyboard(0);
  await enter('only this');
  await expect.poll(() => inHome('typed')).toBe('\x1b[Bat\x1b[Bonce\nonly this\n');

  await reloadPage();
  await expect.poll(() => panes().count()).toBe(4);
  await shows(/^ready>$/);
});

test.each([
  ['left', 'the X in the strip'],
  ['middle', 'the X in the strip'],
  ['middle', 'a row in the sidebar'],
] as const)('fast %s clicks on %s reach one program', { retry: 2 }, async (which, where) => {
  await startAnew();
  await haveSelected('selected');
  for (const _ of [1, 2, 3]) {
    await button('New terminal').click();
    await shows(PROMPT);
  }
  const second = page.getByRole('tab', { name: 'Terminal' }).nth(1);
  await second.click();
  const closing = where === 'a row in the sidebar' ? sidebarEntries().nth(1) : second.getByRole('button');
  const { x, y } = (await closing.boundingBox())!;
  for (const _ of [1, 2, 3, 4]) await page.mouse.click(x + 5, y + 5, { button: which });
  await expect.poll(openTabs).toEqual(['Home', 'Terminal', 'Terminal']);
  await enter('echo typed');
  await shows(/^ready> echo typed\ntyped$/m);
});

test('a flood of output is shown to its last line, before the exit line', async () => {
  await openShell();
  await enter('exec seq 1500000');
  await shows(/1499999\n1500000\n\n\[process exited with code 0\]$/);
});

/** Starts a program in the first pane that ignores the hang-up signal. Returns a function that waits for its end. */
async function startStubborn(): Promise<() => Promise<unknown>> {
  await enter(`clear; sh -c 'trap "" HUP; echo pid $$; exec sleep 1000'`);
  await shows(/^pid \d+/);
  const pid = Number(/\d+/.exec(await screenOf()));
  // In a container, an ended process may stay as a zombie.
  const isGone = async () => !sendSignal(pid, 0) || / Z /.test(await readFile(`/proc/${pid}/stat`, 'utf8').catch(() => ' Z '));
  expect(await isGone()).toBe(false);
  return () => until('the end of the program', isGone);
}

test('the program in front ends with its tab, its page and the app, which restores the panes', async () => {
  await openShell();
  let ended = await startStubborn();
  await press('ctrl+alt+w');
  await ended();
  expect(await openTabs()).toEqual(['Home']);

  await openShell();
  ended = await startStubborn();
  await reloadPage();
  await ended();

  await shows(PROMPT);
  ended = await startStubborn();
  await press('ctrl+shift+d');
  await shows(PROMPT, panes().nth(1));
  await app.answer('zenity', 'Quit anyway');
  await button('Hide details pane').focus();
  await press('ctrl+q');
  expect(await app.ended()).toBe(0);
  expect(await app.asked('zenity')).toContain('1 terminal with a running process (Terminal)');
  await ended();
  await startAppAgain();
  await shows(PROMPT, panes().nth(1));
});
