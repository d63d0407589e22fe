// The tab of a task in the running app: what is changed there is saved on the server, and shown wherever the task is shown.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { connectAgent } from '../dev/bridge.js';
import { app, button, desktop, hasFocus, openTask, page, press, startAnew, tabTo, v4 } from './signed-in.js';

const field = (name: string, where: Page | Locator = page) => where.getByRole('combobox', { name, exact: true });
async function choose(name: string, option: string) {
  await field(name).click();
  await page.getByRole('option', { name: option, exact: true }).click();
}
/**
 * The whole text is replaced and then confirmed with Enter. An empty text is possible too: the
 * tests use it to clear the story points and to provoke the error of the title.
 */
async function type(name: string, text: string) {
  await page.getByRole('button', { name: `Edit ${name}` }).click();
  await page.getByRole('textbox', { name, exact: true }).fill(text);
  await page.keyboard.press('Enter');
}
/**
 * A part of the tab's name is enough, as the name can carry a count, as in "Comments & activity
 * (3)".
 */
const part = (name: string) => page.getByRole('tab', { name }).click();

describe.each(['qd', 'v4'] as const)('a task of %s', source => {
  const server = () => (source === 'v4' ? v4 : desktop);
  // A function, so that each poll reads the store anew. Task 4 exists in both worlds.
  const stored = () => server().world.tasks.need(4);

  test('its fields are saved one by one', async () => {
    await openTask(source);
    const [from, to] = source === 'v4' ? ['Fix parcel map', 'Fix the map'] : ['Fix login', 'Fix the login'];
    await page.getByRole('heading', { name: from, exact: true }).waitFor();
    // The blanks around the title must be gone when it is saved; the heading and the tab have to
    // show the new one too.
    await type('Title', ` ${to} `);
    await page.getByRole('heading', { name: to, exact: true }).waitFor();
    await page.getByRole('tablist', { name: 'Open tabs' }).getByRole('tab', { name: to }).waitFor();
    await choose('Status', 'Done');
    await choose('Priority', 'Low priority Low');
    await choose('Assignee', 'Unassigned');
    await page.getByText('Task', { exact: true }).nth(1).waitFor(); // the badge below the title has the same name as the field
    await choose('Type', 'Bug');
    await page.getByText('Bug', { exact: true }).nth(1).waitFor();
    await choose('Sprint', 'Backlog');
    await page.getByRole('textbox', { name: 'Due date' }).click();
    await page.keyboard.type('5/17/2027');
    await page.keyboard.press('Tab');
    // Two and a half hours are stored as 9000, which is 2 times 3600 plus 30 times 60, so
    // estimated_hours holds seconds. The Tab before led from the due date to this field.
    await page.keyboard.type('2:30'); // the estimate
    await page.keyboard.press('Enter');
    // Cleared, this number is stored as 0 and not as null, unlike the due date below.
    await type('Story points', '');
    await page.getByRole('button', { name: 'Clear due date' }).click();
    await page.getByText('No due date').first().waitFor();
    await expect.poll(stored).toMatchObject({
      title: to,
      custom_status_id: 3,
      priority: 2,
      assign_to: null,
      type_id: 1,
      milestone_id: null,
      estimated_hours: 9000,
      story_point: 0,
      due_date: null,
    });
  });

  test('its text, checklist, comments and files are saved', async () => {
    const { world } = server();
    await openTask(source);
    await page.getByRole('heading', { name: 'Description' }).hover();
    await page.getByRole('button', { name: 'Edit', exact: true }).click();
    await page.keyboard.press('Control+A');
    await page.keyboard.type('All ');
    await page.keyboard.press('Control+K'); // to look something up
    await page.getByRole('dialog', { name: 'Command palette' }).press('Escape');
    // The focus must come back with the cursor where it was: "new." typed now has to continue "All
    // ", which the stored text proves.
    await expect.poll(() => hasFocus(page.getByRole('textbox', { name: 'Task description' }))).toBe(true);
    await page.keyboard.type('new.');
    await page.keyboard.press('Control+Enter');
    await expect.poll(() => stored().message).toContain('All new.');

    // An item knows its group and the group its task, so the items of task 4 are found through
    // their groups.
    const items = () => world.checklistItems.where(item => world.checklistGroups.need(item.group_id).work_item_id === 4);
    // The first item is ticked already, so ticking the second gives 2 of 3. Deleting the third,
    // which is open, leaves 2 of 2, and the new one makes it 2 of 3 again.
    const [, second, third] = items().map(item => item.label) as [string, string, string];
    await page.getByRole('checkbox', { name: `Complete ${second}` }).click();
    await page.getByText('2 of 3 done').waitFor();
    await page.getByRole('button', { name: `Delete ${third}` }).click();
    await page.getByText('2 of 2 done').waitFor();
    await page.getByPlaceholder('Add an item...').click();
    await page.keyboard.type('  One more ');
    await page.getByRole('button', { name: 'Add item' }).click();
    await page.getByText('2 of 3 done').waitFor();
    expect(items().map(item => [item.label, item.is_checked])).toContainEqual(['One more', false]);

    await part('Comments');
    // A draft must survive a visit to another tab: "ght" is added to what was kept, and the
    // comment reads "Half a thought".
    await page.getByRole('textbox', { name: 'Comment' }).fill('Half a thou');
    await part('Overview'); // to look something up
    await part('Comments');
    await page.getByRole('textbox', { name: 'Comment' }).press('End');
    await page.keyboard.type('ght');
    // The slow answer leaves time to write the next comment while the first is being sent. When
    // the answer comes, it must not empty the field.
    server().delay({ method: 'POST', path: '/scrum/api/tasks/4/comments' }, 500);
    await page.getByRole('button', { name: 'Comment', exact: true }).click();
    await page.keyboard.type('Next');
    await page.getByRole('listitem').filter({ hasText: 'Half a thought' }).waitFor();
    await expect.poll(() => page.getByRole('textbox', { name: 'Comment' }).inputValue()).toBe('Next');
    expect(world.comments.where(comment => comment.task_id === 4).at(-1)).toMatchObject({ body: 'Half a thought', user_id: 7 });
    await page.keyboard.press('Control+Enter');
    await expect.poll(() => [...world.comments].at(-1)?.body).toBe('Next');

    await part('Files');
    const attach = (name: string, text: string) =>
      page.locator('input[type=file]').setInputFiles({ name, mimeType: 'text/plain', buffer: Buffer.from(text) });
    await attach('setup.exe', 'x');
    await page.getByText('Files of type .exe cannot be attached.').waitFor();
    await attach('notes.txt', 'Read me');
    await page.getByText('Attached notes.txt').waitFor();
    await page.getByRole('button', { name: 'notes.txt', exact: true }).waitFor();
    expect([...world.files].at(-1)).toMatchObject({ task_id: 4, name: 'notes.txt', bytes: Buffer.from('Read me') });
  });
});

/** What is shown in each part of a description that is being edited. */
const textsIn = (area: Locator) =>
  area.evaluate(text =>
    Array.from(text.children, part => {
      // Works on a copy, as the description itself is being edited and must keep its pictures. In
      // the copy a picture becomes its alternative text in brackets, such as [Picture], and a
      // no-break space a normal one, so that the texts can be compared.
      const copy = part.cloneNode(true) as Element;
      for (const box of copy.querySelectorAll('img')) box.replaceWith(`[${box.alt}]`);
      return copy.textContent.replaceAll('\u00a0', ' ');
    }),
  );

async function editDescription(stored: string): Promise<Locator> {
  // Stored before the task is opened, so that the app loads this text and not the old one.
  desktop.world.tasks.need(4).message = stored;
  await openTask('qd');
  await page.getByRole('heading', { name: 'Description' }).hover();
  await page.getByRole('button', { name: 'Edit', exact: true }).click();
  return page.getByRole('textbox', { name: 'Task description' });
}

const description = () => page.getByRole('textbox', { name: 'Task description' });
/**
 * The exact text of a whole element. Neither a line break nor a picture adds text, so the
 * paragraph with Plan, a picture and Map is found as PlanMap.
 */
const textOf = (text: string) => description().getByText(text, { exact: true });

// The steps of people who edit a description
const click = (text: string) => () => textOf(text).click({ position: { x: 5, y: 10 } });
const selectLine = (text: string) => () => textOf(text).click({ clickCount: 3, position: { x: 100, y: 10 } }); // behind a tick
/**
 * The source has to be selected before, or the drag would select text instead of moving it. The
 * drop is far to the right, behind a short word, so Two lands after Three.
 */
const drag = (from: string, to: string) => () =>
  textOf(from).dragTo(textOf(to), { sourcePosition: { x: 5, y: 10 }, targetPosition: { x: 150, y: 10 } });
const pasteText = (text: string) => async () => {
  await page.evaluate(copied => navigator.clipboard.writeText(copied), text);
  await page.keyboard.press('Control+V');
};
/** The names of keys, and texts to type. */
const keys =
  (...all: string[]) =>
  async () => {
    for (const key of all) {
      // Names in this pattern are pressed, anything else is typed letter by letter. A word such as
      // Home thus cannot be typed, and a key that the pattern lacks, such as Enter, would be
      // written as text.
      if (/^(?:(?:Control|Shift)\+.*|Home|End|Delete|Backspace|Arrow.*)$/.test(key)) await page.keyboard.press(key);
      else await page.keyboard.type(key);
    }
  };

const TICK = '<input type="checkbox">';
const PICTURE = '<img src="/files/7">';
const MENTION = '<span class="mention" data-user-id="8">@Bo Ray</span>';
const PRICES = '<table class="wide"><tbody><tr><td>Lamp</td><td>14</td></tr></tbody></table>';
/**
 * The style here, like the class of the table above, must come back unchanged when something next
 * to it is edited.
 */
const BELOW = '<p style="color: red">Below</p>';

/**
 * The cases share one document, so a text that a step looks for must occur just once in it when
 * the step runs. No case may contain a rule of its own, as rules separate the cases.
 */
const EDITS: [stored: string, steps: (() => Promise<unknown>)[], saved: string][] = [
  [`<h2>Prices</h2>${PRICES}`, [selectLine('Prices'), keys('New')], `<h2>New</h2>${PRICES}`],
  [`<h2>Costs</h2>${PRICES}`, [selectLine('Costs'), keys('Delete')], `<h2><br></h2>${PRICES}`],
  ['<p>Above a rule</p>', [selectLine('Above a rule'), keys('New')], '<p>New</p>'],
  [
    '<ul><li>One</li><li>Two</li><li>Three</li><li>Four</li></ul>',
    [selectLine('Two'), drag('Two', 'Three')],
    '<ul><li>One</li><li>Three</li><li>Two</li><li>Four</li></ul>',
  ],
  [`<p>${TICK} Milk</p>${BELOW}`, [selectLine('Milk'), keys('Tea')], `<p>Tea</p>${BELOW}`],
  [`<p>${PICTURE} of Rome</p>${BELOW}`, [selectLine('of Rome'), pasteText('Tea')], `<p>Tea</p>${BELOW}`],
  [
    `<ul><li>Salt</li><li>${TICK} Rice</li></ul>`,
    [click('Salt'), keys('End', 'Delete', 'x')],
    `<ul><li>Saltx${TICK} Rice</li></ul>`,
  ],
  [
    `<ul><li>Nuts</li><li>${TICK} Figs</li></ul>`,
    [click('Figs'), keys('Home', 'Backspace', 'x')],
    `<ul><li>Nutsx${TICK} Figs</li></ul>`,
  ],
  [`<p>Plan<br>${PICTURE}<br>Map</p>`, [click('PlanMap'), keys('End', 'Delete', 'x')], `<p>Planx${PICTURE}<br>Map</p>`],
  [
    `<p>To Rome</p><p>${PICTURE}</p>`,
    [click('To Rome'), keys('Shift+ArrowDown', 'Shift+End'), () => button('Bulleted list').click()],
    `<p></p><ul><li>To Rome</li><li>${PICTURE}</li></ul><p></p>`,
  ],
  [`<p>Ask ${MENTION} soon</p>${BELOW}`, [click('Ask soon'), keys('End', '!')], `<p>Ask ${MENTION} soon!</p>${BELOW}`],
  [PRICES.replace('Lamp', 'Desk'), [click('Desk'), keys('End'), pasteText('one\ntwo')], PRICES.replace('Lamp', 'Deskone<br>two')],
  [`<h2>Friday</h2>${BELOW}`, [selectLine('Friday'), keys('Delete')], `<h2><br></h2>${BELOW}`],
  [
    `<ul><li>First</li><li>Last</li></ul>${BELOW}`,
    [selectLine('Last'), keys('New')],
    `<ul><li>First</li><li>New</li></ul>${BELOW}`,
  ],
  [`<div>Sums</div>${PRICES}`, [selectLine('Sums'), keys('Delete')], `<div><br></div>${PRICES}`],
  [
    '<ul><li>Ham</li><li>Jam</li><li>Tuna</li></ul>',
    [selectLine('Ham'), keys('Control+C'), selectLine('Jam'), keys('Control+V')],
    '<ul><li>Ham</li><li>Ham</li><li>Tuna</li></ul>',
  ],
  [
    '<ul><li>Red</li><li></li><li>Blue</li></ul>',
    [click('Red'), keys('ArrowDown', 'x')],
    '<ul><li>Red</li><li>x</li><li>Blue</li></ul>',
  ],
  ['<p>Size</p>', [click('Size'), keys('End'), pasteText(':  4\tkB')], '<p>Size:&nbsp; 4&nbsp;&nbsp;&nbsp; kB</p>'],
];

test('what people type, select and move in a description is there, and all else stays as it was stored', async () => {
  // The rules between the cases are also their neighbours: an edit that removed one would change
  // the number of pieces, and the comparison at the end would fail.
  await editDescription(EDITS.map(([stored]) => stored).join('<hr>'));
  // The steps run in one session and are saved once at the end, so a case also meets what the ones
  // before have done.
  for (const [, steps] of EDITS) for (const step of steps) await step();
  await page.keyboard.press('Control+Enter');
  await expect.poll(() => desktop.world.tasks.need(4).message?.split('<hr>')).toEqual(EDITS.map(([, , saved]) => saved));
});

test('a log of thousands of lines is pasted into a description at once, a picture and a word of code at the cursor', async () => {
  const area = await editDescription('<p><img src="/files/7"> of Rome</p>');
  // Fills the clipboard first, presses the keys in "before", then pastes. Those keys may not copy
  // or cut, or they would replace what was just put there.
  const paste = async (copied: Record<string, string>, ...before: string[]) => {
    await page.evaluate(all => navigator.clipboard.write([new ClipboardItem(all)]), copied);
    await press(...before, 'ctrl+v');
  };
  const anew = ['ctrl+a', 'BackSpace'];
  await area.getByAltText('Picture').click();
  await press('ctrl+c', 'End', 'ctrl+v');
  await page.keyboard.type(' of Milan');
  await expect.poll(() => textsIn(area)).toEqual(['[Picture] of Rome[Picture] of Milan']);
  // A line copied with its end leaves the cursor on a new empty line, where the next paste goes.
  // Thus "one" and "two" become paragraphs of their own, with an empty one behind them.
  await paste({ 'text/plain': 'one\n' }, ...anew);
  await paste({ 'text/plain': 'two\n' });
  await paste({ 'text/html': '<p><b>zero</b></p><br>', 'text/plain': 'zero\n\n' }, 'ctrl+Home');
  await expect.poll(() => area.innerHTML()).toBe('<p><b>zero</b></p><p>one</p><p>two</p><p><br></p>'); // whole lines stay apart
  await paste({ 'text/plain': 'staging' }, 'ctrl+End', 'BackSpace', ...anew);
  // Lines that were copied with their ends: from a terminal, above a list and from a block of code
  await paste({ 'text/plain': 'on\n' }, 'Home', 'Right');
  await paste({ 'text/html': '<p><b>pre</b></p><ul></ul><br>', 'text/plain': 'pre\n\n' });
  await paste({ 'text/html': '<pre>-\n</pre><br>', 'text/plain': '-\n' });
  // Inside a sentence the line ends are dropped. From "staging" with the cursor behind the s, "on"
  // gives "sontaging", "pre" gives "sonpretaging", and "-" joins the bold text before the cursor.
  await expect.poll(() => area.innerHTML()).toBe('<p>son<b>pre-</b>taging</p>');
  await paste({ 'text/html': `<div>${'<div>GET / 200</div>'.repeat(300)}</div>` }); // from a code editor
  await expect.poll(() => area.locator(':scope > div > div').count()).toBe(298); // the others are in the sentence
  // The text ends with a line break, so 300 lines make 301 paragraphs, the last one empty.
  await paste({ 'text/plain': 'GET / 200\n'.repeat(300) }, ...anew);
  await expect.poll(() => area.locator(':scope > div:only-child > p').count()).toBe(301); // as one piece
  // With this many lines the text becomes one block of code, which keeps blanks and tabs.
  // Splitting at a line that occurs 3100 times gives 3101 pieces.
  await paste({ 'text/plain': '  GET /\t200\n'.repeat(3100) }, ...anew);
  await expect.poll(() => area.evaluate(text => text.textContent.split('  GET /\t200\n').length)).toBe(3101);
  await paste({ 'text/plain': 'GET / 404\n'.repeat(3100) }, 'ctrl+Home', 'Down'); // into that block of code
  await expect.poll(() => area.locator('pre').evaluate(code => code.textContent.split('GET / 404\n').length)).toBe(3101);
  await press('ctrl+End');
  await page.keyboard.type('From staging');
  await expect.poll(() => area.locator('p').last().textContent()).toBe('From staging'); // and not in the log's block of code
  await paste({ 'text/html': '<p>GET / <b>200</b></p>'.repeat(3100) }, ...anew);
  await expect.poll(() => area.getByText('200').count()).toBe(3100);
  const began = Date.now();
  await page.keyboard.press('Control+A');
  await page.keyboard.press('Delete');
  await expect.poll(() => area.textContent()).toBe('');
  expect(Date.now() - began).toBeLessThan(25_000); // up to 5 s on a busy computer, but a minute if each line restyles all others
  // Brings the deleted lines back, so that the saved text below can be checked for 3100 of them.
  await page.keyboard.press('Control+Z');
  await page.keyboard.press('Control+End');
  await paste({ 'text/html': '<table><tbody><tr><td>1</td><td></td></tr></tbody></table>', 'text/plain': '1\t\n' });
  await expect.poll(() => area.locator('td').count()).toBe(2);
  await press('ctrl+Return');
  await expect.poll(() => desktop.world.tasks.need(4).message?.split('<p>GET / <b>200</b></p>').length).toBe(3101);
});

test('in a description, lines of code and pictures are moved to where they are pasted or dropped, and one undo brings them back', async () => {
  const area = await editDescription('<pre>npm test\n  npm ci\nnpm start</pre><p>See <img src="/files/7"></p><p>Rome</p>');
  const code = area.locator('pre');
  const picture = area.getByAltText('Picture');
  const texts = () => textsIn(area);
  const line = (number: number) => ({ x: 30, y: 16 * number });
  const selectCode = (number: number) => code.click({ clickCount: 3, position: line(number) });

  await press('ctrl+a', 'ctrl+x', 'ctrl+v');
  await expect.poll(texts).toEqual(['npm test\n  npm ci\nnpm start', 'See [Picture]', 'Rome']);
  await selectCode(1);
  // With the first line cut, the cursor is at the start of the line "npm ci". One step down puts
  // it before "npm start", and the cut line is pasted there.
  await press('ctrl+x', 'Down', 'ctrl+v');
  await expect.poll(texts).toEqual(['  npm ci\nnpm test\nnpm start', 'See [Picture]', 'Rome']);
  await selectCode(3);
  await press('ctrl+x', 'ctrl+Home', 'ctrl+v');
  // "npm start" was the last line and had no line end. Moved to the top it needs one, or it would
  // run into "npm ci"; the end that stood before it stays behind "npm test".
  const moved = ['npm start\n  npm ci\nnpm test\n', 'See [Picture]', 'Rome'];
  await expect.poll(texts).toEqual(moved);

  await selectCode(2);
  await code.dragTo(code, { sourcePosition: line(2), targetPosition: { x: 11, y: 16 } });
  await expect.poll(texts).toEqual(['  npm ci\nnpm start\nnpm test\n', ...moved.slice(1)]);
  await press('ctrl+z');
  await expect.poll(texts).toEqual(moved);
  await picture.click();
  await picture.dragTo(area.getByText('Rome'), { targetPosition: { x: 1, y: 8 } });
  await page.keyboard.type('of ');
  await expect.poll(async () => (await texts()).at(-1)).toBe('[Picture]of Rome');
  // Two steps back take away the typing and then the move; one forward brings the move back. The
  // cursor must then be behind the picture again, as the same word is typed without a click.
  await press('ctrl+z', 'ctrl+z', 'ctrl+shift+z');
  await page.keyboard.type('of ');
  await expect.poll(async () => (await texts()).at(-1)).toBe('[Picture]of Rome');
  await press('ctrl+z', 'ctrl+z');
  await expect.poll(texts).toEqual(moved);
  await press('Right'); // a click on what is selected would select nothing
  await picture.click();
  await press('ctrl+x', 'ctrl+Home', 'ctrl+v'); // into the code
  await expect.poll(() => code.getByAltText('Picture').count()).toBe(1);
  await selectCode(3);
  await press('ctrl+c', 'ctrl+End', 'Return', 'ctrl+v');
  await expect.poll(() => code.last().textContent()).toBe('npm test\n'); // alone on its line, it stays code
});

test('two panes show the same task after a change in one of them, and after one by an agent', async () => {
  await openTask('qd', ['left', 'right']);
  const statuses = () => field('Status').allInnerTexts();
  await expect.poll(statuses).toEqual(['Doing', 'Doing']);
  await field('Status').first().click();
  await page.getByRole('option', { name: 'Done' }).click();
  await expect.poll(statuses).toEqual(['Done', 'Done']);

  const { url, headers } = await app.bridgeAddress();
  const agent = await connectAgent(url, headers);
  await agent.call('update_task', { task_id: '4', source: 'qd', title: 'Found by an agent' });
  await agent.call('add_task_comment', { task_id: '4', source: 'qd', body: 'Done.' });
  // the name of the right pane's tab is above it
  await expect.poll(() => page.getByRole('heading', { name: 'Found by an agent' }).count()).toBe(3);
  await expect.poll(() => page.getByRole('tab', { name: 'Comments & activity (3)' }).count()).toBe(2);

  const { groups } = (await agent.call('get_work_item_checklist', {
    work_item_type: 'task',
    work_item_id: 4,
    source: 'qd',
  })) as { groups: { items: { id: number; is_completed: boolean }[] }[] };
  const ticked = page.getByRole('checkbox', { name: /^Complete /, checked: true });
  // Counts the ticked boxes of both panes together, so one more completed item adds two.
  const before = await ticked.count();
  const item = groups.flatMap(({ items }) => items).find(({ is_completed }) => !is_completed)!;
  await agent.call('complete_checklist_item', { item_id: item.id, source: 'qd' });
  await expect.poll(() => ticked.count()).toBe(before + 2);
  await agent.call('create_subtask', { parent_task_id: '4', title: 'Found on the way', source: 'qd' });
  await expect.poll(() => page.getByText('Found on the way').count()).toBeGreaterThanOrEqual(2);
  // Not the task on view but another one changes here, and its button must follow in both panes.
  await agent.call('update_task', { task_id: '5', title: 'Renamed subtask', source: 'qd' });
  await expect.poll(() => page.getByRole('button', { name: 'Renamed subtask' }).count()).toBe(2);
});

test('with the keyboard alone, a task is opened from the palette, its status changed and a comment written', async () => {
  await startAnew();
  await press('ctrl+k');
  await page.getByRole('dialog', { name: 'Command palette' }).waitFor();
  // Unlike page.keyboard, xdotool sends the keys through the window system, so they go to the
  // window that has the focus, like those of a real keyboard.
  await app.xdotool('type', 'login');
  // Waits until the option is selected, as Return could otherwise choose what was listed before
  // the search was done.
  await page.getByRole('option', { name: 'ALP-4 Fix login', selected: true }).waitFor();
  await press('Return');
  await field('Status').waitFor();

  await tabTo(field('Status'));
  await press('Return');
  await page.locator('[role=option]:focus', { hasText: 'Doing' }).waitFor();
  await app.xdotool('type', 'don');
  await page.locator('[role=option]:focus', { hasText: 'Done' }).waitFor();
  // Tab follows Return after a millisecond, while the list may still be closing. It has to count
  // from the Status field, and so lead to Priority.
  await app.xdotool('key', '--delay', '1', 'Return', 'Tab');
  await expect.poll(() => desktop.world.tasks.need(4).custom_status_id).toBe(3);
  await expect.poll(() => hasFocus(field('Priority'))).toBe(true);

  await tabTo(page.getByRole('tab', { name: 'Overview' }), 'shift+Tab');
  await press('Right');
  await tabTo(page.getByRole('textbox', { name: 'Comment' }));
  await app.xdotool('type', 'No mouse needed');
  await press('Tab', 'Return');
  await expect.poll(() => [...desktop.world.comments].at(-1)?.body).toBe('No mouse needed');
});

test('a due date can be typed after a click, is sent only when it is complete, and stays when it cannot be read', async () => {
  // The bodies of the requests that set this date, in the order of the log. Their number shows
  // whether a half-typed date was sent.
  const sent = () => desktop.log().flatMap(({ path, body }) => (path.endsWith('/4/due-date') ? [body] : []));
  await openTask();
  const due = page.getByLabel('Due date', { exact: true });
  await due.click();
  // Digits without separators are read as month, day and year: 05102031 is 2031-05-10. Until
  // Return the field keeps what was typed.
  await app.xdotool('type', '--delay', 80, '05102031');
  await expect.poll(() => due.inputValue()).toBe('05102031');
  await press('Return');
  await expect.poll(() => desktop.world.tasks.need(4).due_date).toBe('2031-05-10');
  expect(sent()).toHaveLength(1);
  await app.xdotool('type', '1/3/2028\t'); // the date before is still selected
  await expect.poll(() => desktop.world.tasks.need(4).due_date).toBe('2028-01-03');

  await press('shift+Tab');
  // With the month first, as before, this asks for month 31. The date cannot be read, so the
  // stored one stays.
  await app.xdotool('type', '31/2/2028\t');
  await page.getByRole('alert').getByText('Write the date like 1/15/2027').waitFor();
  expect(desktop.world.tasks.need(4).due_date).toBe('2028-01-03');

  // The icon opens the calendar, where the keys choose a day.
  await due.click();
  await page.keyboard.press('Escape');
  await page.locator('label, span').filter({ has: due }).locator('svg').first().click();
  await press('Right', 'Return');
  await expect.poll(() => desktop.world.tasks.need(4).due_date).toBe('2028-01-04');
});

test('the error of a field is shown beside it, and is hidden with its tab', async () => {
  await openTask();
  await type('Title', '');
  const problem = page.getByText('Title cannot be empty');
  await problem.waitFor();
  await button('Home').click();
  // Hidden here and back below without another attempt to save: the error belongs to the field and
  // lasts while its tab is in the background.
  await problem.waitFor({ state: 'hidden' });
  await page.getByRole('tab', { name: 'Fix login' }).click();
  await problem.waitFor();
});

test('a server in trouble: the task says so, keeps what was typed and works again', async () => {
  const detail = { path: '/scrum/api/tasks/4/detail' };
  // This rule has no number of times and is ended by the reset, which must come before Retry.
  desktop.fail(detail, { status: 500, error: 'The database is asleep.' });
  await openTask();
  await page.getByText('The database is asleep.').waitFor();
  desktop.reset();
  await page.getByRole('button', { name: 'Retry' }).click();
  await page.getByRole('heading', { name: 'Fix login' }).waitFor();

  await part('Comments');
  desktop.refuse([4], 'You may only read this task.');
  await page.getByRole('textbox', { name: 'Comment' }).fill('Kept');
  await page.getByRole('button', { name: 'Comment', exact: true }).click();
  await page.getByText('You may only read this task.').waitFor();
  expect(await page.getByRole('textbox', { name: 'Comment' }).inputValue()).toBe('Kept');

  desktop.world.refusals.clear();
  // The comment itself is accepted now, but loading the task afterwards fails once. So the app
  // shows an alert and keeps the task on the page, and Retry gets through.
  desktop.fail({ ...detail, times: 1 }, 'drop');
  await page.getByRole('button', { name: 'Comment', exact: true }).click();
  const trouble = page.getByRole('alert').filter({ hasText: 'Could not refresh this task: ' });
  await trouble.waitFor();
  await page.getByRole('heading', { name: 'Fix login' }).waitFor();
  await trouble.getByRole('button', { name: 'Retry' }).click();
  await trouble.waitFor({ state: 'detached' });
});

test('a long name of a status or a type does not hide the button beside it', async () => {
  // One word of 252 letters, with no blank to break at. The names are changed before the task is
  // opened.
  const name = 'Implementierungsphase'.repeat(12);
  const { statuses, types, tasks } = desktop.world;
  const { custom_status_id, type_id } = tasks.need(4);
  statuses.need(custom_status_id).name = name;
  types.need(type_id).name = name;
  await openTask();
  await page.getByText(name).first().waitFor();
  const pane = (await page.getByRole('tabpanel', { name: 'Fix login' }).boundingBox())!;
  const preview = (await button('Preview app').boundingBox())!;
  // Compares the right edges: the button may not reach beyond the pane that it is in.
  expect(preview.x + preview.width).toBeLessThanOrEqual(pane.x + pane.width);
});

test('a picture opens in the app; another file is saved where the user says', async () => {
  await openTask();
  await part('Files');
  await page.getByRole('button', { name: 'Preview login-form.png' }).click();
  const picture = page.getByRole('dialog').getByRole('img', { name: 'login-form.png' });
  // A picture that failed to load has a natural width of 0.
  await expect.poll(() => picture.evaluate(image => (image as HTMLImageElement).naturalWidth)).toBeGreaterThan(100);
  await page.keyboard.press('Escape');
  const target = join(app.folder, 'saved.png');
  await app.answer('zenity', target);
  // The answer takes half a second, so the second click comes while the first download runs. It
  // may not ask for a place again, which the count of one below checks.
  desktop.delay({ path: '/scrum/api/tasks/4/files/1/download' }, 500);
  const download = page.getByRole('button', { name: 'Download login-form.png' });
  await download.click();
  await download.click();
  // The flag a+ creates the file when it is missing, so the poll reads an empty one instead of
  // throwing until the download has been written.
  await expect.poll(() => readFileSync(target, { flag: 'a+' }).length).toBeGreaterThan(100);
  expect((await app.asked('zenity')).match(/--save/g)).toHaveLength(1);
});

test('it also opens on its server: in a tab, or for v4 in the browser', async () => {
  await openTask();
  await page.getByRole('button', { name: 'Open in browser tab' }).click();
  await page.getByRole('tablist', { name: 'Open tabs' }).getByRole('tab', { name: '#4', selected: true }).waitFor();
  await openTask('v4');
  // Exact, because "Open in browser" would otherwise also match a button "Open in browser tab".
  await page.getByRole('button', { name: 'Open in browser', exact: true }).click();
  await expect.poll(() => app.asked('xdg-open')).toContain(`${v4.url}/dashboard#details/${v4.world.tasks.need(4).uniq_id}`);
});
