// The Home tab in the running app, with the real Claude Code behind it.
import { readdirSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { sayResult } from '../dev/agents/model/script.js';
import { OPEN_TO_PAGES } from '../dev/pages.js';
import { storedChats } from '../dev/stored-values.js';
import { titleOf } from '../dev/test-app.js';
import {
  app,
  beforeStart,
  button,
  goTo,
  hasFocus,
  model,
  openTabs,
  page,
  press,
  reloadPage,
  startAnew,
  tabTo,
  v4,
  withAgents,
} from './signed-in.js';

/** Replaces whisper.cpp. It prints the header of the recording, and whether it contains any sound. */
const WHISPER = `#!/usr/bin/env node
const wav = require('node:fs').readFileSync(process.argv[process.argv.indexOf('-f') + 1]);
const heard = new Int16Array(Uint8Array.from(wav.subarray(44)).buffer).some(sample => Math.abs(sample) > 500);
const whole = wav.readUInt32LE(4) === wav.length - 8 && wav.readUInt32LE(40) === wav.length - 44;
console.log(wav.readUInt32LE(24), 'Hz', wav.readUInt16LE(34), 'bits', whole ? 'whole' : 'cut', heard ? 'loud' : 'silent');
`;

withAgents(['claude']);
beforeStart(async env => {
  // The mode makes the script executable, so that it can be started as a program.
  await writeFile(join(app.folder, 'bin/whisper-cli'), WHISPER, { mode: 0o755 });
  await writeFile(join(app.folder, 'ggml-test.bin'), '');
  env['WHISPER_MODEL'] = join(app.folder, 'ggml-test.bin');
  // The browser's simulated microphone beeps.
  env['QV_BROWSER_ARGS'] = `${OPEN_TO_PAGES} --use-fake-device-for-media-stream`;
});
// Gives each test a fresh start. Tests that need stored values call `startAnew` again with them.
beforeEach(() => startAnew());

/**
 * Without `exact`, the name would also match "Side chat message", because Playwright looks for a
 * part of the name and ignores case.
 */
const box = () => page.getByRole('textbox', { name: 'Message', exact: true });
const replies = () => page.locator('[data-message-role="assistant"]');
async function say(text: string, into = box()) {
  await into.fill(text);
  await into.press('Enter');
}

test('a change waits for its card, a follow-up for the reply, and a side chat leaves only its answer', async () => {
  const create = { call: 'quorvel/create_task', with: { project_id: 'p-alpha', title: 'Tell the passenger' } };
  model.on('Add it', create, { say: 'Added.' });
  model.on('Then ask', { ask: 'Which sprint?', options: ['This one', 'The next'] }, sayResult);
  model.on('In short', { say: 'One task.' });
  await say('/ask');
  await say('Add it');
  await page.getByRole('group', { name: 'Approval: create task' }).waitFor({ timeout: 60_000 });
  await page.getByRole('log').getByText('Allow create task?').waitFor({ state: 'attached' });
  // The first turn still waits for its card, so this message has to queue, and the box has to be
  // empty for the next one.
  await say('Then ask me');
  await page.getByText('1 queued').waitFor();
  expect(await box().inputValue()).toBe('');
  await button('Allow once').click();
  expect(await hasFocus(box())).toBe(true);

  const ownAnswer = page.getByRole('textbox', { name: 'Or type your own answer' });
  await ownAnswer.fill('The next', { timeout: 60_000 });
  await ownAnswer.press('Enter');
  // Two such buttons mean that both turns have ended. Reading the replies before that could catch
  // half of one.
  await expect.poll(() => button(/^Worked for/).count(), { timeout: 60_000 }).toBe(2);
  // The steps of the first turn have to be unfolded, because `innerText` leaves out hidden text.
  await button(/^Worked for/)
    .first()
    .click();
  expect(await replies().allInnerTexts()).toEqual([
    expect.stringMatching(/Created task: Tell the passenger.*Allowed once.*Added\./s),
    expect.stringMatching(/Result: .*The next/s),
  ]);

  const sideBox = page.getByRole('textbox', { name: 'Side chat message' });
  async function openSideChat() {
    await button('Thread actions').click();
    await page.getByRole('menuitem', { name: 'Side chat' }).click();
  }
  await openSideChat();
  await say('In short?', sideBox);
  await button('Insert answer into message').waitFor({ timeout: 60_000 });
  // This draft must survive both the insertion and the reload. The last line of the test looks for
  // it again.
  await sideBox.fill('And in');
  await button('Insert answer into message').click();
  // The side chat's own prompt does not contain "Add it", so finding it shows that the thread's
  // messages were sent along.
  expect(model.requests.findLast(({ prompt }) => prompt.includes('In short'))!.body).toContain('User: Add it');
  await expect.poll(async () => [await box().inputValue(), await hasFocus(box())]).toEqual(['One task.', true]);

  await reloadPage();
  await button('Add it').click();
  await expect.poll(() => replies().count()).toBe(2);
  // Typed without a click, so this also checks that opening the thread focuses the box and puts
  // the cursor behind the restored draft.
  await page.keyboard.type(' Good.');
  expect(await box().inputValue()).toBe('One task. Good.');
  // The side chat must not have become a thread of its own.
  expect(await page.getByRole('complementary', { name: 'Threads' }).getByRole('listitem').count()).toBe(1);
  await openSideChat();
  expect(await sideBox.inputValue()).toBe('And in');
});

test("a wiki page is found, opened and read on the server of the thread's project, whichever project is current", async () => {
  Object.assign(v4.world.wiki.pages.need(1), { title: 'Buttons for gloves', content: '<p>As wide as a thumb.</p>' });
  model.on('gloves', { say: 'Read [wiki:1 the page].' });
  await goTo('Vega');
  await box().pressSequentially('See @glov');
  await page.getByRole('option', { name: 'Buttons for gloves' }).click();
  await box().press('Enter');
  // The message was written under Vega. Both references are opened under Alpha, so a lookup in the
  // current project would not find this page.
  await goTo('Alpha');
  // The first name comes from the user's mention, the second from the label in the model's
  // `[wiki:1 the page]`.
  for (const name of ['Buttons for gloves', 'the page']) {
    await button(name).or(page.getByRole('link', { name })).click({ timeout: 60_000 });
    await page.getByRole('tabpanel', { name }).getByText('As wide as a thumb.').waitFor();
    await page.getByRole('tab', { name: 'Home' }).click();
  }
  // The body is JSON text, so the quotes around v4 have a backslash before them there, and the
  // literal has to contain it.
  expect(model.requests.findLast(({ prompt }) => prompt.includes('gloves'))!.body).toContain('source \\"v4\\" only');
});

/**
 * Builds one stored thread that has only assistant messages, so `replies()` finds exactly one
 * element per answer. The ids are the positions: "0", "1" and so on.
 */
const chatWith = (...answers: string[]) => {
  const messages = answers.map((text, id) => ({ id: String(id), role: 'assistant', parts: [{ kind: 'text', text }] }));
  return storedChats([{ id: 'stored', title: 'Stored', cli: 'claude', messages }]);
};

test('with the keyboard, one key opens Home and focuses its message box, and a thread is deleted', async () => {
  const tabs = ['home', 'board'].map(kind => ({ id: kind, kind, title: kind }));
  // Starts on the board, so that the key really has to switch tabs.
  const state = { tabs, activeTabId: 'board' };
  await startAnew({ ...chatWith('Stored.'), 'qv.workbench': JSON.stringify({ state, version: 0 }) });
  await press('h');
  await expect.poll(() => hasFocus(box())).toBe(true);
  await tabTo(button('Stored'), 'shift+Tab');
  // The first Tab and Return reach and press the control after the thread's button, the second
  // pair confirms in the dialog.
  await press('Tab', 'Return', 'Tab', 'Return');
  await button('Stored').waitFor({ state: 'detached' });
});

test('a double click deletes one thread, and does not stop the reply that it has started', async () => {
  const chats = ['One', 'Two'].map(title => ({ id: title, title, cli: 'claude', messages: [] }));
  await startAnew(storedChats(chats));
  await button('One').hover();
  await button('Delete thread').click();
  await press('Escape');
  await page.getByRole('tooltip').waitFor(); // it lies over the next row's button
  await button('Two').hover();
  await button('Delete thread').last().click();
  await page.getByRole('heading', { name: 'Delete "Two"?' }).waitFor();
  await press('Escape');
  await button('One').hover();
  // The second click of each double click lands on whatever the first one has put under the
  // pointer. It must not delete the other thread too, which the click on "Two" below checks.
  await button('Delete thread').first().dblclick({ delay: 50 });
  await button('Delete').dblclick({ delay: 50 });
  await button('Two').click();
  model.on('Twice', { say: 'Once.' });
  await box().fill('Twice');
  // Once the reply has started, the second click may meet a button that stops it.
  await button('Send').dblclick({ delay: 50 });
  // Accepts both outcomes, so that a stopped reply ends the wait at once and fails on the next
  // line instead of running into the time limit.
  await expect.poll(() => replies().innerText(), { timeout: 60_000 }).toMatch(/Once\.|Stopped\./);
  expect(await replies().innerText()).not.toContain('Stopped.');
});

test('a hostile answer runs nothing and loads nothing', async () => {
  // Collects the address of each request that reaches the server. It has to stay empty, as the one
  // permitted link is handed to `xdg-open` and not loaded by the page.
  const asked: unknown[] = [];
  const server = createServer((request, response) => response.end(void asked.push(request.url)));
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const hostile = [
    `<script>document.title = 'ran'</script><img src="${url}/img" onerror="document.title = 'ran'">`,
    `<iframe src="${url}/frame"></iframe><link rel="stylesheet" href="${url}/css"><style>@import "${url}/import";</style>`,
    `![picture](${url}/picture) ![data](data:image/svg+xml,<svg/onload=alert(1)>)`,
    `[script](javascript:document.title='ran') [file](file:///etc/passwd) [own](/index.html) [app](quorvel://task/4) <vbscript:x>`,
    '```"><img src=x onerror=alert(1)>\n</pre><script>alert(1)</script>\n```',
    `[the one link](${url}/link)`,
  ];
  try {
    await startAnew(chatWith(hostile.join('\n\n')));
    await button('Stored').click();
    // Taken before the click, to show afterwards that the link did not navigate the workbench
    // itself.
    const address = page.url();
    await replies().getByRole('link', { name: 'the one link' }).click();
    await expect.poll(() => app.asked('xdg-open')).toContain(`${url}/link`);
    // Looks for elements that could load or run something, and for whatever still has an address.
    // Of all the hostile links, only the plain http one may remain.
    expect(await replies().locator('script, img, iframe, link, style, [src], [onerror], [href]').allInnerTexts()).toEqual([
      'the one link',
    ]);
    expect([asked, page.url(), await titleOf(page)]).toEqual([[], address, expect.not.stringContaining('ran')]);
  } finally {
    server.close();
  }
});

test('a long chat opens at its end and follows a reply, until the reader scrolls up', async () => {
  await startAnew(chatWith(...Array.from({ length: 60 }, (_, index) => `Answer ${index}`)));
  await button('Stored').click();
  const list = page.getByRole('region', { name: 'Messages' });
  // The distance from the visible end to the real end, so 0 at the bottom. The checks allow just
  // under 2 pixels, since scroll positions can be fractions.
  const toBottom = () => list.evaluate(({ scrollHeight, scrollTop, clientHeight }) => scrollHeight - scrollTop - clientHeight);
  await expect.poll(() => replies().count()).toBe(60);
  await expect.poll(() => toBottom()).toBeLessThan(2);

  // The question holds the reply after 30 paragraphs. That gives the test time to scroll up before
  // the other 60 arrive.
  model.on('Go on', { say: 'Line.\n\n'.repeat(30) }, { ask: 'More?', options: ['Yes', 'No'] }, { say: 'More.\n\n'.repeat(60) });
  model.on('Then by itself', { say: 'By itself.' });
  await say('/ask');
  await say('Go on');
  await button('Skip').waitFor({ timeout: 60_000 });
  await say('Then by itself');
  await expect.poll(toBottom).toBeLessThan(2);
  await list.evaluate(
    element =>
      new Promise(resolve => {
        // Waits until the scrolling is over, so that the reply cannot go on before the page has
        // seen it. The event comes only if the position changes, and the check above made sure
        // that the list is at its end.
        element.addEventListener('scrollend', resolve);
        element.scrollTop = 0;
      }),
  );
  // A real click would first scroll the button into view and so lose the position that is being
  // tested.
  await button('Skip').dispatchEvent('click');
  await replies().getByText('By itself.').waitFor({ timeout: 60_000 });
  // Still exactly at the top, after the rest of one reply and the whole of the queued one.
  expect(await list.evaluate(({ scrollTop }) => scrollTop)).toBe(0);

  model.on('And then', { say: 'The end.' });
  // Sending a message of one's own makes the list follow again.
  await say('And then');
  await replies().getByText('The end.').waitFor({ timeout: 60_000 });
  await expect.poll(toBottom).toBeLessThan(2);
});

test('after a click beside a message the user can go on typing it, and Undo changes only the focused text', async () => {
  await startAnew(chatWith('Stored.'));
  await button('Stored').click();
  const menu = button('Thread actions');
  // The order matters: the sidebar must be hidden before its "Show" button exists. The menu comes
  // last and needs Escape before typing can reach the box.
  const places = [
    button('Hide sidebar'),
    button('Show sidebar'),
    page.getByText('Live changes'),
    replies(),
    button('Hide threads'),
    menu,
  ];
  for (const place of places) {
    await place.click();
    if (place === menu) await press('Escape');
    await press('b', 't');
  }
  await replies().click();
  await press('space', 'b');
  // Six places give "bt" six times, then a space and "b". A key lost after any click would shorten
  // the text.
  await expect.poll(() => box().inputValue()).toBe(`${'bt'.repeat(places.length)} b`);
  // Outside a text field a letter can open a tab, as "b" does for the board below. None of the
  // typed letters may have done so.
  expect(await openTabs()).toEqual(['Home']);

  await button('Alpha').click();
  await page.getByRole('menuitemradio', { name: 'Alpha' }).click();
  await expect.poll(() => hasFocus(box())).toBe(true);
  // Pressed twice, yet one Escape has to be enough to return to the box, so a second dialog must
  // not have opened.
  await press('ctrl+t', 'ctrl+t');
  await page.getByRole('dialog', { name: 'New tab' }).waitFor();
  await press('Escape');
  await expect.poll(() => hasFocus(box())).toBe(true);

  await menu.click();
  await expect.poll(() => page.getByRole('menuitem', { name: 'Continue in Codex' }).isDisabled()).toBe(true); // it is not installed
  await page.getByRole('menuitem', { name: 'Side chat' }).click();
  await page.getByText('Ask a quick question').click();
  await press('t');
  await expect.poll(() => page.getByRole('textbox', { name: 'Side chat message' }).inputValue()).toBe('t');
  await button('Show threads').click();
  // The focus is on a button now, so Undo must leave the "t" in the side chat alone.
  await press('ctrl+z');
  await press('Tab', 'b'); // so the key before has arrived too
  await expect.poll(() => openTabs()).toEqual(['Home', 'Board']);
  expect(await page.getByRole('textbox', { name: 'Side chat message', includeHidden: true }).inputValue()).toBe('t');
});

test('widgets are resized, moved, removed and added permanently, and open a task on its own server', async () => {
  // Folds away the threads and the right side, which leaves the widgets more room.
  await startAnew({ 'qv.home.threadsOpen': 'false', 'qv.workbench': JSON.stringify({ state: { rightCollapsed: true } }) });
  async function drag(label: string, byX: number, byY: number) {
    await page.getByLabel(label, { exact: true }).hover();
    // The pointer is pressed at the centre of the handle but moved relative to its top left
    // corner. The real distance is therefore shorter by half the handle: with one 20 wide, `byX`
    // of 100 moves it 90.
    const { x, y } = (await page.getByLabel(label, { exact: true }).boundingBox())!;
    await page.mouse.down();
    await page.mouse.move(x + byX, y + byY, { steps: 8 });
    await page.mouse.up();
  }
  // Turns each stored widget into its values, such as "upcoming 2 3", in the order in which they
  // were stored. Nothing stored counts as an empty list.
  const layout = async () => {
    const stored = await page.evaluate(() => qvStored['qv.home.layout']);
    return (JSON.parse(String(stored ?? '[]')) as object[]).map(widget => Object.values(widget).join(' '));
  };
  const { width } = (await page.getByRole('region', { name: 'Overdue' }).boundingBox())!;
  // Removing and adding it again puts "launch" at the end of the expected layout.
  await button('Remove Quick launch').click();
  await button('Add widget').click();
  await page.getByRole('menuitem', { name: 'Quick launch' }).click();
  await drag('Resize Upcoming', -width / 3, -88);
  await button('Update the list of carriers').click();
  await expect.poll(() => openTabs()).toHaveLength(2);
  expect(await page.evaluate(() => qvStored['qv.workbench'])).toContain('task-v4-');
  await button('Home').click();
  await drag('Move Overdue', width, 0);
  // "upcoming" has 2 and 3 where the others have 3 and 4, from dragging its corner left and up. It
  // comes first because "overdue" was moved behind it.
  await expect.poll(layout).toEqual(['upcoming 2 3', 'overdue 3 4', 'agents 3 4', 'launch 3 4']);
});

test('without a speech service, dictation records the microphone for a local whisper', async () => {
  await page.addInitScript(() => {
    // Init scripts run before the page's own scripts, but only from the next load on. So this has
    // to come before `startAnew`.
    Object.assign(window, { SpeechRecognition: undefined, webkitSpeechRecognition: undefined });
    // Tells the test when the recorder has received sound from the microphone.
    const { getChannelData } = AudioBuffer.prototype;
    AudioBuffer.prototype.getChannelData = function (channel) {
      const samples = getChannelData.call(this, channel);
      // A sample of 0.1 is about 3,277 on a 16-bit scale, well above the 500 that the replaced
      // whisper counts as sound. Stopping after this mark therefore cannot give a silent
      // recording.
      if (samples.some(sample => Math.abs(sample) > 0.1)) performance.mark('heard');
      return samples;
    };
  });
  await startAnew();
  await box().fill('It is ');
  await button('Dictate').waitFor();
  await page.keyboard.press('Control+Shift+M');
  await page.waitForFunction(() => performance.getEntriesByName('heard').length > 0);
  await button('Stop dictation').click();
  // "It is " was typed before and has to stay in front of the dictated text.
  await expect.poll(() => box().inputValue()).toBe('It is 16000 Hz 16 bits whole loud');
});

test('a recording is deleted with the app, even during its transcription', async () => {
  const recordings = () => readdirSync(app.env['TMPDIR']!).filter(name => name.startsWith('qv-voice-'));
  // Replaces the program for good, and the app is ended below, so a test that needs dictation
  // cannot follow this one. Sleeping for a minute keeps the transcription running when the app is
  // killed.
  await writeFile(join(app.folder, 'bin/whisper-cli'), '#!/bin/sh\nexec sleep 60\n');
  // `void` drops the promise, so `evaluate` returns at once instead of waiting for the
  // transcription.
  await page.evaluate("void qv.voice.transcribe(btoa('RIFF0000WAVEfmt ')).catch(() => {})");
  await expect.poll(recordings).toHaveLength(1);
  app.process.kill('SIGTERM');
  // The folder is read only after the app has ended, because it may delete the recording as late
  // as its exit.
  await app.ended();
  expect(recordings()).toEqual([]);
});
