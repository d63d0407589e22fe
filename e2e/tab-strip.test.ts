// Tabs, the menu that opens them and the sidebar, as a user uses them in the running app.
import { beforeEach, expect, test } from 'vitest';
import type { StandIn } from '../dev/server/stand-in.js';
import { app, button, desktop, hasFocus, openTabs, page, press, startAnew, v4 } from './signed-in.js';

const item = (name: string) => page.getByRole('menuitem', { name });
/**
 * An exact name, so that a tab whose title merely contains the word is not matched.
 */
const tab = (name: string) => page.getByRole('tab', { name, exact: true });
/**
 * Gives one name for a single view and two for a split view, in the order of the strip.
 */
const selected = () => page.getByRole('tab', { selected: true }).allInnerTexts();
const focused = () => page.evaluate(() => document.activeElement?.textContent);

/**
 * Opens a tab as a user would with the keyboard. The search field must have the focus before
 * anything is typed, since single letters are shortcuts elsewhere on the page. Waiting until it is
 * gone keeps the caller's next keys out of the menu.
 */
async function chooseNewTab(text: string): Promise<void> {
  const search = page.getByPlaceholder('Search tabs, terminals, agents...');
  await page.keyboard.press('Control+t');
  await expect.poll(() => hasFocus(search)).toBe(true);
  await page.keyboard.type(text);
  await page.keyboard.press('Enter');
  await search.waitFor({ state: 'detached' });
}

// The tests count on Home being the one open tab at their start.
beforeEach(() => startAnew());

test('the tabs can be used with the keyboard: arrows move, Enter shows, Delete closes, Home stays', async () => {
  for (const key of ['t', 'b', 'm']) await page.keyboard.press(key);
  expect(await openTabs()).toEqual(['Home', 'Tasks', 'Board', 'My Work']);
  await tab('My Work').focus();
  await app.xdotool('key', 'shift+F10');
  await item('Open in split view').waitFor();
  await page.keyboard.press('Escape');
  await expect.poll(() => hasFocus(tab('My Work'))).toBe(true);
  // From My Work over Board to Tasks. The arrows move just the focus; Enter then shows the tab.
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.press('Enter');
  await expect.poll(() => selected()).toEqual(['Tasks']);
  await page.keyboard.press('Delete');
  // The focus must stay in the strip after a tab is closed, or a keyboard user would have to start
  // again from the top of the page.
  await expect.poll(async () => [await selected(), await focused()]).toEqual([['Home'], 'Home']);
  // Home has the focus and is in sight, so Delete, Ctrl+W and the middle button are all aimed at
  // it, and none may close it.
  await page.keyboard.press('Delete');
  await page.keyboard.press('Control+w');
  await tab('Home').click({ button: 'middle' });
  expect(await openTabs()).toEqual(['Home', 'Board', 'My Work']);
  await tab('Board').click({ button: 'middle' });
  await tab('My Work').click();
  await page.keyboard.press('Control+w');
  expect(await openTabs()).toEqual(['Home']);

  for (const name of ['Tasks', 'Board', 'My Work']) await button(name).click();
  await tab('My Work').focus();
  // Repeated down events without an up count as the automatic repeat of a held key. Were each of
  // them obeyed, five would be enough to close all three tabs beside Home.
  for (let i = 0; i < 5; i++) await page.keyboard.down('Delete'); // a held key closes one tab, and not those before it
  await page.keyboard.up('Delete');
  expect(await openTabs()).toEqual(['Home', 'Tasks', 'Board']);
});

test('the focus moves to the tab in sight, and returns to where it was in that tab', async () => {
  await page.keyboard.press('t');
  const search = page.getByPlaceholder(/^Search .*tasks$/);
  await search.click();
  await chooseNewTab('agent b');
  await expect.poll(focused).toMatch(/^Workspace board/);
  await tab('Home').click();
  await expect.poll(() => hasFocus(page.getByRole('textbox', { name: 'Message' }))).toBe(true);
  await page.keyboard.press('Shift+Tab'); // after a click beside the message, the letter would be typed into it
  // Opens the agent board again by its shortcut, which shows that the focus has left the message
  // field.
  await page.keyboard.press('a');
  await expect.poll(focused).toMatch(/^Workspace board/);
  // Tasks comes back into sight, and with it the focus in the search field that was clicked at the
  // start.
  await page.keyboard.press('Control+w');
  await expect.poll(() => search.evaluate(element => element === document.activeElement)).toBe(true);

  const filter = page.getByRole('toolbar', { name: 'Tasks' }).getByRole('button', { name: 'Priority' });
  await filter.click();
  await page.keyboard.press('Escape');
  // The browser shows its focus ring where this selector matches. It does so after Escape, a key,
  // but must not when a click on a tab brings the focus back.
  const isVisible = () => filter.evaluate(element => element.matches(':focus-visible'));
  await expect.poll(isVisible).toBe(true);
  await tab('Home').click();
  await tab('Tasks').click();
  await expect.poll(() => hasFocus(filter)).toBe(true);
  expect(await isVisible()).toBe(false); // nor does its tooltip open
});

async function split(name: string): Promise<void> {
  await tab(name).click({ button: 'right' });
  await item('Open in split view').click();
}

test('two tabs are side by side until the user opens one of them', async () => {
  await tab('Home').click({ button: 'right' });
  // With Home alone there is no second tab to put beside it, and Home offers no entry for closing.
  expect(await item('Open in split view').getAttribute('aria-disabled')).toBe('true');
  expect(await item('Close tab').count()).toBe(0);
  await page.keyboard.press('Escape');

  await button('Tasks').click();
  await button('Board').click();
  await split('Board'); // it was the active one, so the first of the others takes its place
  await expect.poll(() => selected()).toEqual(['Home', 'Board']);
  await page.getByRole('heading', { name: 'Board', level: 2 }).waitFor();
  const message = page.getByRole('textbox', { name: 'Message' });
  await message.click();
  // Tasks takes the place of Board in the second pane, while Home stays in the first.
  await split('Tasks');
  await expect.poll(() => selected()).toEqual(['Home', 'Tasks']);
  await expect.poll(() => hasFocus(message)).toBe(true); // the user writes there, and not in the other tab
  await button('Close split view').click();
  await expect.poll(() => selected()).toEqual(['Home']);
  await split('Tasks');
  // A click on a tab that is already in the split ends it and shows that tab alone.
  await tab('Tasks').click();
  await expect.poll(() => selected()).toEqual(['Tasks']);

  await split('Board');
  await page.getByRole('heading', { name: 'Board', level: 2 }).waitFor();
  // The focus goes into the second pane, so that Ctrl+W has to close Board and not Tasks, the tab
  // in the first pane. The wait for the heading ensures that the pane has content to focus.
  await page.getByRole('tabpanel', { name: 'Board' }).getByRole('button').first().focus();
  await press('ctrl+w');
  await expect.poll(openTabs).toEqual(['Home', 'Tasks']);
});

test('a tab that moves to another pane stays the same page, and is laid out only once', async () => {
  await chooseNewTab('browser');
  const inside = await app.page(desktop.url);
  // The page records its own history: each resize appends the new width to the body. A reload
  // would lose both the record and the text in the field.
  await inside.evaluate(() => {
    document.body.innerHTML = '<textarea>Half a sentence</textarea>';
    addEventListener('resize', () => document.body.append(` ${innerWidth}`));
  });
  const widths = async () => (await inside.evaluate(() => document.body.innerText)).trim().split(' ').map(Number);
  const width = await inside.evaluate(() => innerWidth);
  await split('Quorvel');
  // A precision of -1 allows a difference of less than 5 pixels, which leaves room for the handle
  // between the panes. For a width of 1400 the half may lie between 695 and 705. The list must
  // have exactly one entry, so a second layout fails the test.
  await expect.poll(widths).toEqual([expect.closeTo(width / 2, -1)]);
  await tab('Quorvel').click();
  // The first entry is still there, and just one has been added for the way back to the full
  // width.
  await expect.poll(widths).toEqual([expect.closeTo(width / 2, -1), expect.closeTo(width, -1)]);
  expect(await inside.evaluate(() => document.querySelector('textarea')?.value)).toBe('Half a sentence');
});

test('the Tab key moves through the panes from left to right', async () => {
  // Board is opened first and so precedes Tasks in the strip, but in the split it is the second
  // pane. The Tab key has to follow the panes and not the strip.
  await button('Board').click();
  await button('Tasks').click();
  await split('Board');
  // The label of the pane around the focused element, or undefined while the focus is outside the
  // panes, as on the handle.
  const at = () => page.evaluate(() => document.activeElement?.closest('[data-tab-layer]')?.ariaLabel);
  await button('Close split view').focus();
  await press('Tab');
  await expect.poll(at).toBe('Board');
  await press('shift+Tab', 'shift+Tab', 'shift+Tab'); // past the handle between the panes
  await expect.poll(at).toBe('Tasks');
});

test('a shortcut does nothing behind a dialog', async () => {
  await button('Tasks').click();
  await page.getByRole('button', { name: 'New task' }).click();
  await page.getByRole('dialog', { name: 'New task' }).waitFor();
  // Without the dialog this would close Tasks. The tabs are compared after the dialog has gone,
  // when a wrongly closed one would be missing.
  await press('ctrl+w');
  await press('Escape');
  await page.getByRole('dialog', { name: 'New task' }).waitFor({ state: 'detached' });
  expect([await openTabs(), await selected()]).toEqual([['Home', 'Tasks'], ['Tasks']]);
});

test('a menu over the title bar gets the clicks that would otherwise move the window', async () => {
  // The corner of the page in screen coordinates. The frame's width is split evenly between the
  // two sides, and its height is taken to be all at the top: with 1450 outside and 1440 inside,
  // the page begins 5 pixels right of screenX.
  const { left, top } = await page.evaluate(() => ({
    left: screenX + (outerWidth - innerWidth) / 2,
    top: screenY + outerHeight - innerHeight,
  }));
  // The click goes through the X server, because Playwright hands its own clicks straight to the
  // page, past the part of the system that moves windows.
  const click = (x: number, y: number, mouseButton: number) =>
    app.xdotool('mousemove', Math.round(left + x), Math.round(top + y), 'click', mouseButton);
  await button('Tasks').click();
  const { x, width } = (await tab('Tasks').boundingBox())!;
  // The window learns which parts do not move it a little later than the page shows them.
  const slowly = { interval: 500 };
  // Clicks again on each poll, since an early click may still be taken by the window. The point is
  // near the top edge and 30 pixels from the tab's right end; button 3 is the right one.
  const menu = async () => {
    await click(x + width - 30, 4, 3);
    return item('Open in split view').isVisible();
  };
  await expect.poll(menu, slowly).toBe(true);
  const entry = (await item('Open in split view').boundingBox())!;
  // The entry has to overlap the title bar, or the click on it would prove nothing.
  expect(entry.y).toBeLessThan(20);
  const choose = async () => {
    await click(entry.x + entry.width - 8, entry.y + 8, 1);
    return selected();
  };
  await expect.poll(choose, slowly).toEqual(['Home', 'Tasks']);
});

test('the New tab menu opens with a key, is searched by typing and closes after a choice', async () => {
  await chooseNewTab('browser');
  await tab('Quorvel').waitFor();

  // The option must still be reachable when the window is too low for the whole menu.
  await page.setViewportSize({ width: 1440, height: 320 }); // as at 200 % on a small screen
  await button('New tab').click();
  await page.getByRole('option', { name: 'Agent settings...' }).click();
  await page.setViewportSize({ width: 1440, height: 900 });
  await expect.poll(() => selected()).toEqual(['Settings']);
  // The open settings tab switches to another section.
  await button(/^Ann Lee/).click();
  await item('Keyboard shortcuts').click();
  // The stored state tells which section is open. The list of tabs below shows that the existing
  // Settings tab was reused and no second one was added.
  const settings = await page.evaluate(() => qvStored['qv.workbench']);
  expect(settings).toContain('"section":"shortcuts"');
  expect(await openTabs()).toEqual(['Home', 'Quorvel', 'Settings']);
});

test('a row of tabs that is too long scrolls with the wheel and to the active tab', async () => {
  for (let i = 0; i < 12; i++) await chooseNewTab('browser');
  const row = page.getByRole('tablist', { name: 'Open tabs' });
  const scrolled = () => row.evaluate(element => element.scrollLeft);
  // Opening a tab scrolls it into view. More than 100 pixels are needed, so that the wheel can go
  // back by a full 100 below without reaching the start.
  await expect.poll(scrolled).toBeGreaterThan(100);
  const before = await scrolled();
  await row.hover();
  await page.mouse.wheel(0, -100);
  // A vertical turn of the wheel moves the row sideways by the same distance.
  await expect.poll(scrolled).toBe(before - 100);
  await button('Home').click();
  await expect.poll(scrolled).toBe(0);
});

test('a project is created on the server that was chosen, and becomes the current one', async () => {
  const create = async (name: string) => {
    await button(/^Alpha/).click();
    await page.getByRole('menuitem', { name: 'New project' }).click();
    // The field gets its focus a little after the menu closes, and letters typed earlier would be
    // lost to it.
    await expect.poll(() => page.evaluate(() => document.activeElement?.ariaLabel)).toBe('Project name');
    await page.keyboard.press('End'); // a name that was kept there is selected
    await page.keyboard.type(name);
  };
  /** As an input method types: the word is shown first, and Enter confirms it. */
  async function compose(text: string): Promise<void> {
    const browser = await page.context().newCDPSession(page);
    await browser.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
    // This Enter arrives while the word is still being composed, so the form must not take it as
    // the order to create the project. The text is committed by the next call.
    await browser.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 229 });
    await browser.send('Input.insertText', { text });
  }
  await create('Harbour map');
  await page.keyboard.press('Escape');
  // After Escape the focus returns to the button that opened the menu.
  await expect.poll(focused).toBe('Alpha');

  await create(' renewal'); // the name was kept in its field
  const shortName = page.getByLabel('Short name');
  // Derived from the initials of "Harbour map renewal", the kept name with the new word added.
  expect(await shortName.inputValue()).toBe('HMR');
  await shortName.press('Home');
  // The field turns letters into capitals as they are typed, and the caret must keep its place
  // meanwhile. If it jumped to the end after the first letter, the result would be AHMRPP.
  await page.keyboard.type('app'); // typed before the existing letters
  expect(await shortName.inputValue()).toBe('APPHMR');
  await shortName.fill('');
  await compose('maps');
  // A short name that the user has entered is no longer derived, so the new project name leaves
  // MAPS alone.
  await page.getByLabel('Project name').fill('Harbour maps');
  expect(await shortName.inputValue()).toBe('MAPS');

  v4.reply({ path: '/projects/api/projects/options' }, 200, { success: true, data: { canCreate: false } });
  await page.getByLabel('Create on').click();
  await page.getByRole('option', { name: 'v4 production' }).click();
  await page.getByText('You do not have permission to create projects on this server.').waitFor();
  expect(await button('Create project').isDisabled()).toBe(true);
  v4.reset();
  await page.getByLabel('Create on').click();
  // v4 would now allow the project. Choosing another server and then v4 again must lift the
  // earlier refusal.
  await page.getByRole('option', { name: 'Desktop server' }).click();
  await page.getByLabel('Create on').click();
  await page.getByRole('option', { name: 'v4 production' }).click();

  // A refused project must leave the form open with its contents, since the test goes on filling
  // in the same fields.
  v4.fail({ path: '/projects/api/projects/action' }, { status: 409, error: 'That short name is taken.' });
  await page.getByLabel('Project name').press('Enter');
  await page.getByText('That short name is taken.').waitFor();
  v4.reset();
  const description = page.getByLabel('Description');
  await page.getByLabel('Project name').press('Control+a');
  await description.click({ button: 'middle' }); // this pastes the selected text
  await expect.poll(() => description.inputValue()).toBe('Harbour maps');
  await description.fill('');
  await compose('港');
  // A different message from the first, so that the wait below cannot be satisfied by the old one.
  v4.fail({ path: '/projects/api/projects/action' }, { status: 409, error: 'Still taken.' });
  await description.press('Shift+Enter');
  await description.press('Enter');
  await page.getByText('Still taken.').waitFor();
  // One line break, from Shift+Enter. The Enter that confirmed the composed word and the one that
  // sent the form have added none.
  expect(await description.inputValue()).toBe('港\n');
  v4.reset();
  await button('Create project').click();
  await page.getByText('Created Harbour maps').waitFor();
  await button('Harbour maps v4').waitFor();
  const shortNames = ({ world }: StandIn) => [...world.projects].map(project => project.shortName);
  // The project must exist on the chosen server and nowhere else.
  expect([shortNames(v4).includes('MAPS'), shortNames(desktop).includes('MAPS')]).toEqual([true, false]);
});

test('a list that is closed while it scrolls does not keep the browser drawing', async () => {
  await button('Tasks').click();
  const list = page.locator('[data-tab-layer]:not([data-unseen]) [data-scroller]');
  await page.getByRole('checkbox').first().waitFor();
  await list.evaluate(element => (element.style.height = '60px')); // so that even a short list scrolls
  await list.hover({ position: { x: 20, y: 20 } });
  // The visible scrollbar shows that the list has reacted to the pointer before it is scrolled.
  await page.locator('[data-orientation="vertical"][data-state="visible"]').first().waitFor({ state: 'attached' });
  // Scrolling and closing happen inside one call, right at the first scroll event. With separate
  // calls from the test, the scrolling could be over before the tab closes. The event is sent
  // later than the assignment, so the listener is added in time.
  await list.evaluate(async element => {
    element.scrollTop = 20;
    await new Promise(resolve => element.addEventListener('scroll', resolve, { once: true }));
    document.querySelector<HTMLElement>('[aria-label="Close Tasks"]')!.click();
  });

  // Counts the requests for a frame during 300 ms. The replacement passes each one on, so that
  // running animations go on and can end, and the original is put back afterwards. A loop left
  // behind at 60 frames a second would give about 18.
  const framesAskedFor = () =>
    page.evaluate(async () => {
      const { requestAnimationFrame } = window;
      let frames = 0;
      window.requestAnimationFrame = callback => {
        frames++;
        return requestAnimationFrame(callback);
      };
      await new Promise(resolve => setTimeout(resolve, 300));
      window.requestAnimationFrame = requestAnimationFrame;
      return frames;
    });
  // Polled, because closing the tab may itself draw for a moment. One quiet span of 300 ms is
  // enough, which an endless loop never gives.
  await expect.poll(framesAskedFor).toBe(0);
});
