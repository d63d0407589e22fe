// An agent uses a real Vite dev server in the preview. The user watches, stops it and picks elements.
import { mkdir, writeFile } from 'node:fs/promises';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { createServer, type ViteDevServer } from 'vite';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { connectAgent, type Agent } from '../dev/bridge.js';
import type { Qv } from '../src/contract/channels.js';
import { until } from '../dev/test-app.js';
import { app, button, desktop, hasFocus, openTabs, page, reloadPage, startAnew } from './signed-in.js';
import { enter, shows, type as typeKeys } from './terminal.js';

declare const qv: Qv;

/**
 * Names under .test are reserved for testing, so this can be no real site.
 */
const ELSEWHERE = 'https://elsewhere.test';
/**
 * Each key becomes a file in the root of the dev server. The order of the elements matters:
 * snapshots number them from the top, and the picker test expects selectors that depend on their
 * position. The counter in main.js asks for its animation frame before it throws, so one click
 * both raises the count and leaves an error to report.
 */
const SHOP = {
  'index.html': `<!doctype html><title>Shop</title>
    <h1>Sign in</h1>
    <form id="login" action="/welcome.html">
      <label>Name <input name="name" autofocus></label>
      <input type="password" placeholder="Password">
      <input type="hidden" name="from" value="start">
      <button>Enter</button>
    </form>
    <p hidden>Not shown</p>
    <button id="count">Count 0</button>
    <button disabled>Locked</button>
    <div contenteditable aria-label="Note">Old</div>
    <a href="/welcome.html">Welcome</a>
    <a href="${ELSEWHERE}/link">Away</a>
    <a href="/redirect">Redirect</a>
    <a href="/welcome.html?popup" target="_blank">Pop-up</a>
    <script type="module" src="/main.js"></script>`,
  'main.js': `
    console.log('%cstarted %s', 'color: red', 'shop', { items: 1 }, null);
    let count = 0;
    document.querySelector('#count').onclick = ({ target }) => {
      requestAnimationFrame(() => (target.textContent = 'Count ' + ++count));
      throw new Error('The cart is <broken>');
    };`,
  'broken.html': '<!doctype html><a href="http://127.0.0.1:2/">Dead end</a><button onclick="for (;;);">Hang</button>',
  'orders.html': `<!doctype html><button onclick="if (confirm('Delete all?')) remove()">Delete</button>
    <button onclick="setTimeout(() => { confirm('Archive all?'); document.title = 'Asked' }, 500)">Archive</button>`,
  'welcome.html': '<!doctype html><title>Welcome</title>',
  'bill.html': `<!doctype html><script>
    onload = () => (document.title = confirm('Pay?') ? 'Paid' : (print(), 'Printed'))</script>`,
};

let vite: ViteDevServer;
let site: string;
let agent: Agent;

beforeAll(async () => {
  const root = join(app.folder, 'shop');
  await mkdir(root);
  for (const [name, text] of Object.entries(SHOP)) await writeFile(join(root, name), text);
  // No config file is read and no files are watched, so the server depends on nothing but these
  // options. Port 0 takes any free port.
  vite = await createServer({
    root,
    configFile: false,
    logLevel: 'silent',
    server: { host: '127.0.0.1', port: 0, watch: null },
    plugins: [
      {
        name: 'redirect',
        // `void` matters here: `use` returns the middleware app, which is itself a function, and
        // Vite would call a function returned from this hook once more later.
        configureServer: ({ middlewares }) =>
          void middlewares.use('/redirect', (_, answer) => answer.writeHead(302, { location: `${ELSEWHERE}/redirect` }).end()),
      },
    ],
  });
  await vite.listen();
  // The address ends with a slash, so tests append file names directly, as in
  // `${site}welcome.html`.
  site = `http://127.0.0.1:${(vite.httpServer!.address() as AddressInfo).port}/`;
  const { url, headers } = await app.bridgeAddress();
  // This one connection serves the whole file. Tests that do not start anew continue with the tabs
  // that the test before them left, so their order matters.
  agent = await connectAgent(url, headers);
});
afterAll(() => vite.close());

/** What the agent gets, whether it is an answer or an error. */
async function say(tool: string, input: Record<string, unknown> = {}): Promise<string> {
  const { content } = await agent.client.callTool({ name: `browser_${tool}`, arguments: input });
  // The text is the last part of an answer. A screenshot puts its image first, so this finds the
  // text there too.
  return (content as { text?: string }[]).at(-1)!.text!;
}

/**
 * The image comes back as an encoded string, so two screenshots can be compared with plain
 * equality.
 */
async function screenshot(): Promise<string> {
  const { content } = await agent.client.callTool({ name: 'browser_screenshot' });
  expect(content).toMatchObject([{ type: 'image' }, { type: 'text' }]);
  return (content as { data: string }[])[0]!.data;
}

/**
 * Takes a new snapshot for each lookup, because numbers are given by position and may shift when
 * the page changes. The label is matched with its quotes: "Count 1" finds the line `[4] button
 * "Count 1"` and gives 4, while the bare text line `Name` is passed over. A label that is not on
 * the page makes the test fail here with a TypeError.
 */
async function refOf(label: string): Promise<number> {
  const line = (await say('snapshot')).split('\n').find(line => line.includes(`"${label}"`));
  return Number(/^\[(\d+)]/.exec(line!)![1]);
}
const click = async (label: string) => agent.call('browser_click', { ref: await refOf(label) });
/**
 * Unlike `click`, this returns the raw text of the answer, so a test can search all of it, for
 * example for a password.
 */
const type = async (label: string, text: string, how = {}) => say('type', { ref: await refOf(label), text, ...how });
const openShop = () => agent.call('browser_open', { url: site });
const showTab = (name: string) => page.getByRole('tablist', { name: 'Open tabs' }).getByRole('tab', { name }).click();

/** When a page beside a field gets or loses the focus, the browser moves it to and fro for a moment, and keys would get lost. */
const focusRests = () =>
  page.evaluate(
    () =>
      new Promise<void>(resolve => {
        // This first timer covers the case that the focus does not move at all. Otherwise each
        // move starts the 300 ms again, and the promise resolves after the first quiet stretch.
        let rest = setTimeout(resolve, 300);
        const moved = () => {
          clearTimeout(rest);
          rest = setTimeout(resolve, 300);
        };
        // `blur` does not bubble, so a listener on the window hears it from an element only in the
        // capture phase.
        for (const event of ['focusin', 'blur']) addEventListener(event, moved, true);
      }),
  );

test('a terminal gets everything that is typed for it, while it loads and while an agent opens a preview', async () => {
  const words = 'sig tboard '; // as shortcuts, these letters would open views
  await button('New terminal').click();
  await typeKeys(`clear; echo "${words}`);
  // Not awaited yet, so that the next words are typed while the preview is opening and could take
  // the focus.
  const opening = openShop();
  await typeKeys(words.repeat(5));
  await opening;
  // The two words are typed 1 + 5 + 1 = 7 times, which makes 14. A lost word would give another
  // number, and the pattern wants 14 alone on its line, so the echoed command cannot match.
  await enter(`${words}" | wc -w`);
  await shows(/^14$/m);
  expect((await openTabs()).slice(2)).toEqual(['Agent preview']);
});

test('a new preview is ready for its address to be typed', async () => {
  await button('New tab').click();
  await page.getByRole('option', { name: /^Open Preview/ }).click();
  const address = page.getByRole('textbox', { name: 'Dev server address' });
  await expect.poll(() => hasFocus(address)).toBe(true);
  await enter(site);
  await expect.poll(() => hasFocus(address)).toBe(false); // a busy computer may deliver the last key late
  await page.getByRole('tabpanel', { name: 'Preview' }).waitFor();
  await expect.poll(() => address.inputValue()).toBe(site);
  await app.page(site);
  // The page has just loaded beside the field. Without this pause the blur and the click could
  // fall into the movements of the focus, and the first keys of the next address would be lost.
  await focusRests();
  await address.blur();
  await address.click();
  await focusRests();
  await enter(`${site}welcome.html`);
  await app.page(`${site}welcome.html`);
  await button('Close Preview').click(); // the next tests expect only the agent's preview
  await showTab('Home');
});

test('a preview that is out of sight asks its user nothing and opens no print dialog', async () => {
  await agent.call('browser_open', { url: `${site}bill.html` });
  // The page gets this title only if `confirm` returned false and `print` returned as well, so
  // both came back without the user.
  expect(await say('snapshot')).toContain('Page: Printed');
  expect(await app.asked('zenity')).toBe('');
  // The answer is prepared before the tab is shown. The reload then runs the page's `onload`
  // again, this time in sight, and the same question has to reach the user.
  await app.answer('zenity', 'OK');
  await page.getByRole('tab', { name: 'Agent preview' }).click();
  await button('Reload').click();
  await until('the question', async () => (await app.asked('zenity')).includes('Pay?'));
});

test('an agent learns that the dev server is down, and continues in the same tab once it is up', async () => {
  // Nothing is expected to listen on port 2 of this computer, so the connection fails at once. The
  // pattern leaves the exact network error open.
  expect(await say('open', { url: 'http://127.0.0.1:2/' })).toMatch(/^Could not load .*: ERR_\w+\. Is the dev server running\?$/);
  await page.getByText('Could not load the preview').waitFor();
  const address = page.getByRole('textbox', { name: 'Dev server address' });
  // An unfinished address. The agent's next open changes the page's address, and that must not
  // overwrite this draft, even though the field has reported losing the focus.
  await address.fill('localhost:51');
  await address.dispatchEvent('focusout'); // as when the user turns to another window
  const banner = page.getByText(`Agent is using the preview: Opening ${site}`);
  const [opened] = await Promise.all([openShop(), banner.waitFor()]); // it disappears after a few seconds
  expect(opened).toEqual({ url: site, title: 'Shop' });
  expect(await address.inputValue(), 'what the user is typing').toBe('localhost:51');
  // The failed open and the successful one must share one tab, so a second 'Agent preview' would
  // be a failure.
  expect((await openTabs()).filter(title => title.includes('Agent preview'))).toHaveLength(1);
});

test('it reads, types, clicks and reports a bug while the tab is hidden, and never reads a password', async () => {
  await openShop();
  await showTab('Home');
  await type('Name', 'Ann');
  // Without `clear` the text is added at the end: 'Ann' and ' "Lee"' become 'Ann "Lee"', which the
  // snapshot shows with escaped quotes. With `clear`, 'New' replaces 'Old' in the note.
  await type('Name', ' "Lee"');
  await type('Note', 'New', { clear: true });
  expect(await type('Password', 'hunter2')).not.toContain('hunter2');
  expect(JSON.stringify(await click('Password'))).not.toContain('hunter2');
  const before = await screenshot();
  await click('Count 0');
  // The count changes inside requestAnimationFrame, so this passes only if the page still gets
  // frames while its tab is hidden.
  await until('an animation frame', async () => (await say('snapshot')).includes('Count 1'));
  // The whole text is compared, so what is absent counts too: the hidden input and the hidden
  // paragraph are left out, and the password field is listed without a value although one was
  // typed.
  expect((await say('snapshot')).split('\n')).toEqual([
    'Page: Shop',
    `URL: ${site}`,
    'Elements: 10',
    '',
    '# Sign in',
    'Name',
    '[1] input text "Name" (value="Ann \\"Lee\\"")',
    '[2] input password "Password"',
    '[3] button "Enter"',
    '[4] button "Count 1"',
    '[5] button "Locked" (disabled)',
    '[6] div "Note"',
    '[7] a "Welcome" (href=/welcome.html)',
    `[8] a "Away" (href=${ELSEWHERE}/link)`,
    '[9] a "Redirect" (href=/redirect)',
    '[10] a "Pop-up" (href=/welcome.html?popup)',
  ]);
  // The snapshot names the note by its label and does not show its content, so the text is read
  // from the page itself.
  expect(await (await app.page(site)).getByLabel('Note').innerText()).toBe('New');
  expect(await say('click', { ref: 5 })).toBe('Element [5] is disabled.');
  expect(await say('type', { ref: 3, text: 'x' })).toBe('Element [3] (button) cannot be typed into.');
  // The page has 10 elements, so 11 is the first number that refers to nothing.
  expect(await say('click', { ref: 11 })).toBe('Element [11] is not on the page any more. Take a new browser_snapshot.');

  const log = await say('console');
  // The format string is applied as in a browser console: %c takes the style and prints nothing,
  // %s becomes 'shop', and the remaining values follow. The script's text begins with a line
  // break, so the call stands on its second line.
  expect(log).toContain(`[info] started shop {items: 1} null (${site}main.js:2)`);
  expect(log).not.toContain('favicon');
  expect(await screenshot()).not.toBe(before);

  const bug = (await agent.call('browser_report_bug', { title: 'Cart', task_key: 'ALP-4', source: 'qd' })) as { id: number };
  const filed = JSON.stringify(await agent.call('get_task', { task_id: String(bug.id), source: 'qd' }));
  // The report has to contain what led to the bug without being told: the selector of the button
  // clicked and the error that its handler threw.
  expect(filed).toContain('#count');
  expect(filed).toContain('The cart is');
  const [picture] = desktop.world.files.where(file => file.task_id === bug.id);
  // A PNG file begins with one byte that is not ASCII, followed by the letters PNG, so bytes 1 to
  // 3 are compared.
  expect(picture?.bytes.toString('latin1', 1, 4)).toBe('PNG');
});

test('a click or Enter that loads a page returns when the page has loaded', async () => {
  await openShop();
  // The answer already has the address of the new page, so the click did not return before the
  // navigation.
  expect(await click('Welcome')).toMatchObject({ tag: 'a', url: `${site}welcome.html` });
  expect(await say('navigate', { action: 'forward' })).toBe('There is no page to go forward to.');
  expect(await agent.call('browser_navigate', { action: 'back' })).toEqual({ url: site, title: 'Shop' });
  // Submitting sends the form as a GET request. The hidden field adds from=start, while the
  // password field has no name and so stays out of the address.
  await type('Name', 'Bob', { clear: true, submit: true });
  expect(await say('snapshot')).toBe(
    `Page: Welcome\nURL: ${site}welcome.html?name=Bob&from=start\nElements: 0\n\n(no visible content)`,
  );
});

test('a link that cannot be loaded is a failure, and a page in an endless loop can be reloaded', async () => {
  const url = `${site}broken.html`;
  await agent.call('browser_open', { url });
  expect(await say('click', { ref: await refOf('Dead end') })).toContain('Could not load http://127.0.0.1:2/');
  expect(await say('snapshot')).toContain('Could not load');

  await agent.call('browser_open', { url });
  // The handler never ends, so awaiting this click here could block the test. It is awaited after
  // the reload has ended the loop.
  const hanging = say('click', { ref: await refOf('Hang') });
  // 'Hang' is the second element after the link 'Dead end', hence [2]. The reload must come while
  // the click is under way. Being attached is enough, since the banner need not be visible.
  await page.getByText('Clicking [2]').waitFor({ state: 'attached' });
  expect(await agent.call('browser_navigate', { action: 'reload' })).toMatchObject({ url });
  await hanging;
  expect(await say('snapshot')).toContain('Hang');
});

test('the preview cannot leave this computer, and its page gets no permission and no cookie of the server', async () => {
  await openShop();
  expect(await say('open', { url: ELSEWHERE })).toContain('only opens local dev servers');
  // After each of the three clicks the preview is still on the shop, so the next label can be
  // looked up on the same page.
  for (const label of ['Away', 'Redirect', 'Pop-up']) expect(await click(label)).toMatchObject({ url: site });
  const outside = [`${ELSEWHERE}/link`, `${ELSEWHERE}/redirect`, `${site}welcome.html?popup`];
  // The addresses go to the system's browser instead, one per line. The pop-up is among them
  // although it belongs to the local site. They may arrive in any order, so both sides are sorted.
  await expect.poll(async () => (await app.asked('xdg-open')).trim().split('\n').toSorted()).toEqual(outside.toSorted());

  expect(await say('eval', { expression: '1' })).toContain('browser_eval is off.');
  await page.evaluate(() => qv.browserAgent.setEvalEnabled(true));
  // allSettled waits for all four and reports a status for each, so one refusal does not hide the
  // others. Geolocation uses callbacks and is wrapped in a promise. A notification request
  // resolves even when it is denied, so any answer but 'granted' is turned into a rejection.
  const asking = `Promise.allSettled([
    navigator.mediaDevices.getUserMedia({ audio: true }),
    navigator.clipboard.readText(),
    new Promise((found, refused) => navigator.geolocation.getCurrentPosition(found, refused)),
    Notification.requestPermission().then(answer => answer === 'granted' || Promise.reject()),
  ]).then(all => all.map(one => one.status))`;
  expect(await agent.call('browser_eval', { expression: asking })).toEqual(Array(4).fill('rejected'));
  expect(await say('eval', { expression: 'undefined' })).toBe('undefined');
  // The app is signed in to this server, but the preview lands on the login page, which shows that
  // it does not share that session.
  expect(await agent.call('browser_open', { url: desktop.url })).toMatchObject({ url: expect.stringContaining('/login') });
});

test('an agent learns what the page asked after its click, and that the answer was no', async () => {
  await agent.call('browser_open', { url: `${site}orders.html` });
  expect(await click('Delete')).toMatchObject({ dialog: 'The page showed a dialog, which was cancelled: Delete all?' });
  // The click has already reported the dialog, so the next answer must not repeat it.
  expect(await say('snapshot')).not.toContain('Delete all?');
  // This page asks 500 ms after the click, when the click may already have returned. The question
  // then has to come with a later answer, here a snapshot.
  await click('Archive');
  await until('the question', async () => (await say('snapshot')).includes('which was cancelled: Archive all?'));
});

test("the user's stop applies to every tool until it is lifted, even when the page is reloaded", async () => {
  await showTab('Agent preview');
  await openShop();
  await Promise.all([say('snapshot'), button('Stop').click()]); // the button disappears a few seconds after each call
  await button('Allow agent').waitFor();
  const STOPPED = 'The user stopped agent control of this preview.';
  expect(await say('open', { url: site })).toContain(STOPPED);
  expect(await say('snapshot')).toContain(STOPPED);

  // The stop must outlast the app's page, so it is checked again after a reload, with a different
  // tool.
  await reloadPage();
  await button('Allow agent').waitFor();
  expect(await say('screenshot')).toContain(STOPPED);
  await button('Allow agent').click();
  // The button goes away once the stop is lifted. A call made before that could still be refused.
  await button('Allow agent').waitFor({ state: 'detached' });
  expect(await say('snapshot')).toContain('Page: Shop');
});

test('an element is picked without being clicked, and added to the task or to a new one with a screenshot', async () => {
  const url = `${site}?picking`;
  // The preview belongs to a task, so a picked element can be added to ALP-4 as well as to a new
  // task.
  const params = { url, taskId: 4, taskKey: 'ALP-4', projectKey: 'p-alpha', taskSource: 'qd' };
  const state = { tabs: [{ id: 'shop', kind: 'preview', title: 'Preview', params }], activeTabId: 'shop' };
  await startAnew({ 'qv.workbench': JSON.stringify({ state, version: 0 }) });
  const shop = await app.page(url);
  async function pick(name: string) {
    await button('Pick element').click();
    // The picker sets this global in the page once it is ready. A click before that would be a
    // real one and would follow the link.
    await shop.waitForFunction('window.__qvPickCancel');
    await shop.getByText(name).click({ force: true }); // or it would wait while the button is disabled
  }
  const screenshots = () => desktop.world.files.where(file => file.name.startsWith('preview-screenshot-'));

  await pick('Welcome');
  await button('Add to ALP-4 as comment').click();
  await page.getByText('Added to ALP-4 as a comment').waitFor();
  // 'Welcome' is a link, so an unchanged address shows that picking did not follow it.
  expect(shop.url()).toBe(url);
  expect(screenshots()).toMatchObject([{ task_id: 4 }]);

  const picked = page.getByRole('toolbar', { name: 'Picked element' });
  await pick('Locked');
  // The path counts only buttons directly in the body: 'Count 0' is the first and 'Locked' the
  // second. 'Enter' lies in the form, whose id starts its shorter path.
  await picked.getByText('body > button:nth-of-type(2)').waitFor();
  await pick('Enter');
  await picked.getByText('form#login > button').waitFor();
  // Only the first attempt fails. The second press must work without picking again, so the picked
  // element has to survive the error.
  desktop.fail({ method: 'POST', path: '/scrum/api/tasks', times: 1 }, { status: 422, error: 'Not now.' });
  await button('Create task').click();
  await page.getByText('Not now.').waitFor();
  await button('Create task').click();
  await page.getByText(/^Created #\d+ UI issue: <button> on \/$/).waitFor();
  // One screenshot is from the comment and one from the new task. The failed attempt must not
  // leave a third.
  expect(screenshots()).toHaveLength(2);
});

test('a restored preview whose server is down says so, and again when it is reloaded', async () => {
  const tabs = [
    { id: 'home', kind: 'home', title: 'Home' },
    { id: 'preview-1', kind: 'preview', title: 'Old preview', params: { url: 'http://127.0.0.1:2/' } },
  ];
  await startAnew({ 'qv.workbench': JSON.stringify({ state: { tabs, activeTabId: 'home' }, version: 0 }) });
  const notice = page.getByText('Could not load the preview');
  await notice.click();
  // The first notice has to be gone before the reload, or the last wait could be met by the old
  // one.
  await notice.waitFor({ state: 'hidden' });
  await page.getByRole('tab', { name: 'Old preview' }).click();
  await button('Reload').click();
  await notice.waitFor();
});
