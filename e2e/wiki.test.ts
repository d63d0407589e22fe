// The wiki in the running app.
import type { Server } from 'node:https';
import type { AddressInfo } from 'node:net';
import type { Locator } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import { startSecureServer } from '../dev/secure-server.js';
import { screenshot } from '../dev/server/core/picture.js';
import { addAction, addComment, addReview } from '../dev/server/wiki-changes.js';
import { Clock } from '../dev/server/core/clock.js';
import type { StandIn } from '../dev/server/stand-in.js';
import { app, beforeStart, button, desktop, hasFocus, openTabs, page, startAnew, v4 } from './signed-in.js';
import { step } from './step.js';

/**
 * These tests read, comment on, review and browse wiki pages in the app, with two servers whose
 * worlds are changed directly to play the part of colleagues. Most of them prepare page 1, open it
 * in a restored tab, act as the user, and compare the screen with the server's records. Both
 * servers have a page 1, so the source of a tab decides which of them must receive a save. Changes
 * made to a world after a page has opened show up only after a reload or an answer from the
 * server. Delays often hold an answer back to fix an order that would otherwise depend on speed.
 */
const API = '/wiki/docs/api';
const firstPage = (server: StandIn) => server.world.wiki.pages.need(1);
/**
 * Changes made with this come from person 8, while the signed-in user is person 7, as the
 * favourites and reviews below show.
 */
const colleagueOn = ({ world }: StandIn) => ({ world, person: world.people.need(8), clock: new Clock(Date.now) });
const body = () => page.locator('article > .wiki-body');
const showPanel = (name: string) => page.getByRole('complementary', { name: 'Page details' }).getByRole('tab', { name }).click();

/**
 * The text goes into a quoted attribute, so quotes and angle brackets must be encoded. The formula
 * "x^2 \frac" becomes "x%5E2%20%5Cfrac", for example.
 */
const diagram = (text: string) => `<div class="wkd-mermaid" data-src="${encodeURIComponent(text)}"></div>`;
const formula = (tex: string) => `<span class="wkd-math" data-tex="${encodeURIComponent(tex)}"></span>`;

/**
 * Starts the app anew with a single tab, so whatever the first view should show has to be in the
 * world before this call.
 */
function openFirstPage(source: 'qd' | 'v4' = 'qd'): Promise<void> {
  const tabs = [{ id: 'page', kind: 'wiki-page', title: 'Page', params: { docId: 1, source } }];
  return startAnew({
    'qv.workbench': JSON.stringify({ state: { tabs, activeTabId: 'page', rightCollapsed: true }, version: 0 }),
  });
}

/** Another site. Like most, it does not allow other sites to show its pictures. */
let elsewhere: Server;
/**
 * Each entry joins the address and the cookie header, so one comparison shows both what was asked
 * for and whether a cookie went along.
 */
const askedElsewhere: string[] = [];
// This has to run before the app starts, because Node reads NODE_EXTRA_CA_CERTS only once, when a
// process starts.
beforeStart(async env => {
  const { site, cert } = await startSecureServer(({ url = '', headers }, response) => {
    askedElsewhere.push(`${url} ${headers.cookie ?? 'no cookie'}`);
    // "/moved" leads on to a picture on this same site. Another address, such as "/insecure",
    // leads to the desktop server.
    const location = url === '/moved' ? '/picture' : desktop.url;
    if (url === '/picture') response.setHeader('Content-Type', 'image/png').end(screenshot());
    else response.writeHead(302, { location }).end();
  });
  elsewhere = site;
  env['NODE_EXTRA_CA_CERTS'] = cert;
});
afterAll(() => void elsewhere.close());

test('a page shows pictures from secure addresses of other sites, which learn nothing about the user', async () => {
  const site = `https://127.0.0.1:${(elsewhere.address() as AddressInfo).port}`;
  firstPage(desktop).content = `<img src="${site}/moved" alt="Shown"><img src="${site}/insecure" alt="Led astray">`;
  await openFirstPage();
  // The alternative text in place of a picture shows that this one was given up.
  await body().getByText('Led astray').waitFor();
  // A blob address means that the page shows bytes the app has fetched for it, so the browser's
  // ban on showing this site's pictures does not apply.
  await body().locator('img[alt="Shown"][src^="blob:"]').waitFor();
  // The two pictures load side by side in no fixed order, hence the sorting. "/picture" is there
  // because the redirect from "/moved" was followed.
  expect(askedElsewhere.toSorted()).toEqual(['/insecure no cookie', '/moved no cookie', '/picture no cookie']);
  // The redirect from "/insecure" pointed here, and no request for it may have arrived.
  expect(desktop.log().filter(({ path }) => path === '/')).toEqual([]);
});

test('every kind of block is shown, and drawn again when the background becomes dark', async () => {
  const loaded: string[] = [];
  // Listening starts before the page opens, so a script loaded too early would be in the list.
  page.on('request', request => loaded.push(request.url()));
  const heavyScripts = () => loaded.filter(url => /katex|diagram-renderer/.test(url));
  const picture = '<img src="/wiki/docs/attachments/file/1" alt="Picture">';
  addComment(colleagueOn(desktop), firstPage(desktop), picture);
  await openFirstPage();
  await body().locator('img[src^="blob:"]').first().waitFor();
  await page.locator('.wiki-comment img[src^="blob:"]').waitFor();
  // A page without formulas and diagrams must not load the large scripts that draw them. Further
  // down, a page that has both must load them.
  expect(heavyScripts()).toEqual([]);

  // This page embeds page 1, which is about to embed this one in turn. The circle has to stop
  // somewhere.
  const other = desktop.world.wiki.pages.add({
    ...firstPage(desktop),
    title: 'Other',
    content: `<section data-excerpt="rule"><p>Quoted</p></section><div class="wkd-pageembed" data-doc="1">Stored</div>${picture}`,
  });
  // Good and broken blocks stand side by side: "\frac" lacks its arguments, "?" is no diagram, and
  // page 999 and attachment 999 do not exist. A broken one must show its own error and leave its
  // neighbours alone.
  Object.assign(firstPage(desktop), {
    frontmatter: [{ key: 'owner', value: 'Bo' }],
    content: `<p>{{ owner }} and {{ due }} <code>{{ owner }}</code></p>
      <pre data-lang="typescript"><code>const a = 1;</code></pre>${formula('x^2 \\frac')}${formula('x^2')}
      ${diagram('graph LR; Start-->End')}${diagram('?')}
      <div class="wkd-tabs"><div class="wkd-tab">First pane</div><div class="wkd-tab" data-title="More">Second pane</div></div>
      <div class="wkd-pageembed" data-doc="${other.id}"></div><div class="wkd-pageembed" data-doc="999"></div>
      <div class="wkd-include" data-doc="${other.id}" data-name="rule"></div>
      <img src="/wiki/docs/attachments/file/999" alt="Lost picture"><div class="wkd-actionblock"></div>`,
  });
  await button('Reload page').click();
  // The known name is replaced in the text but stays as written inside code. "due" has no value on
  // this page, so its braces stay as well.
  await body().getByText('Bo and {{ due }} {{ owner }}').waitFor();
  for (const part of [
    '.wkd-token',
    '.katex',
    '.wkd-math-err',
    '.mm-body svg',
    '.mm-err',
    '.wkd-inc-body p',
    '.wkd-inc-missing',
    '.wkd-img-missing',
    '.wkd-pe-body img[src^="blob:"]',
  ])
    await body().locator(part).first().waitFor();
  expect(heavyScripts()).not.toEqual([]);
  // The embed within the embed is empty: neither page 1 again nor the word "Stored" that was saved
  // inside it.
  expect(await body().locator('.wkd-pageembed .wkd-pageembed').innerHTML()).toBe('');
  expect(await body().getByText('Second pane').isVisible()).toBe(false);
  await body().getByRole('tab', { name: 'More' }).click();
  await body().getByText('Second pane').waitFor();

  const labelColor = () =>
    body()
      .locator('svg')
      .getByText('Start')
      .evaluate(label => getComputedStyle(label).fill);
  const light = await labelColor();
  await page.evaluate(() => document.documentElement.classList.add('dark-paper'));
  // An element that has just been taken out of the page has an empty computed style. Without the
  // '' here, the old label could pass for a new colour while the diagram is being drawn again.
  await expect.poll(labelColor).not.toBeOneOf([light, '']);

  await button('Hide side panel').click();
  // This button belongs to the action block in the text. The panel was hidden just before, so that
  // the click has to bring it back.
  await button('Show action items').click();
  await page.getByText('No action items on this page.').waitFor();
  await body().getByRole('link', { name: 'Open' }).click();
  await expect.poll(openTabs).toContain('Other');
});

test('hostile text runs nothing, loads nothing and breaks nothing, wherever it is shown', async () => {
  // Names under ".invalid" never resolve, so even a request that slipped through would reach
  // nobody. The listener still records the attempt.
  const host = 'foreign.invalid';
  const asked: string[] = [];
  page.on('request', request => request.url().includes(host) && asked.push(request.url()));

  // Without spaces or quotes, this fits into unquoted attributes as well as quoted ones.
  const run = 'window.hacked=1';
  const markup = `<img src=x onerror=${run}><img src=http://${host}/a><script>${run}</script><iframe src=https://${host}></iframe>`;
  // Browsers read "/\" at the start of an address like "//", and they drop a tab inside
  // "javascript:" and control characters before it. A filter that compares the raw text would miss
  // these. The 2000 nested elements are for code that calls itself once per level.
  const hostile = `${markup}<style>@import "https://${host}"</style><img src="/\\${host}/b"><p style="background:url(https://${host})">a</p>
    <svg><image href="https://${host}"/></svg><form><input name="localName"></form><img name="body"><img name="createElement">
    <a href="java&#9;script:${run}">Tab link</a> <a href="&#1;javascript:${run}">Control link</a>
    <math><mtext><table><mglyph><style><!--</style><img title="--&gt;&lt;img src=x onerror=${run}&gt;"></table></mtext></math>
    <a data-docref="../../logout">Path link</a>${'<div>'.repeat(2000)}${'</div>'.repeat(2000)}`;
  // It may hold no double quote, since it is placed between double quotes in the diagrams below.
  const label = `${markup}<img src=https://${host}/label>`;
  Object.assign(firstPage(desktop), {
    title: markup,
    frontmatter: [{ key: 'owner', value: markup }],
    content: `${hostile}<p>{{ owner }}</p><div class="wkd-include" data-doc="1" data-name="${markup}"></div>
      ${diagram(`graph LR; A["${label}"]-->B; click B "javascript:${run}"`)}
      ${diagram(`%%{init: {"securityLevel": "loose", "themeCSS": "* { fill: url(https://${host}/css); background: url(https://${host}/css) }"}}%%\ngraph LR; A["${label}"]`)}
      ${diagram(`flowchart LR\nA@{ img: "https://${host}/shape" }`)}
      ${formula(`\\href{javascript:${run}}{a} \\includegraphics{https://${host}/tex}`)}<img src="https://${host}/allowed">${'<br>'.repeat(70_000)}`,
  });
  addComment(colleagueOn(desktop), firstPage(desktop), hostile);
  await openFirstPage();

  await page.locator('.wiki-comment').getByText('Tab link').waitFor();
  await body().locator('.katex').waitFor();
  // Diagrams are drawn late. The checks below mean something only once the last of them has been
  // drawn.
  await expect.poll(() => body().locator('.mm-body', { hasText: 'Rendering...' }).count()).toBe(0);
  expect(await body().locator('.mm-body > svg').count()).toBe(3);
  // The title is shown as the plain characters that were typed, with nothing in it taken for
  // markup.
  expect(await page.locator('article h1').textContent()).toBe(markup);
  expect(await body().locator('.wkd-inc-head').textContent()).toBe(`Included excerpt: ${markup}`);
  // A dispatched click reaches links that are covered or out of view, where an ordinary click
  // would wait.
  for (const link of await page.locator('.wiki-body a').all()) await link.dispatchEvent('click');

  // An image without a source counts too: one whose address was refused has to be replaced, not
  // left behind empty.
  const unsafe = page.locator('.wiki-body :is(script, iframe, form, [onerror], [href*="script"], img:not([src]))');
  await expect.poll(() => unsafe.count()).toBe(0);
  expect(await page.evaluate(() => 'hacked' in window)).toBe(false);
  expect(await openTabs()).toHaveLength(1);
  // A link handed to the desktop would open outside the app, where the request listener could not
  // see it.
  expect(await app.asked('xdg-open')).toBe('');
  // Even the picture with an ordinary https address is missing from this list, as the page itself
  // does not request pictures of other sites.
  expect(asked).toEqual([]);
});

test("the panels save on the page's own server, and a refusal keeps what was typed", async () => {
  const { wiki } = v4.world;
  addReview(colleagueOn(v4), firstPage(v4), { action: 'submit', reviewer_id: 7, note: '' });
  // The copy is made before the next line changes version 1, so version 2 keeps the original
  // content and the two can be told apart.
  wiki.revisions.add({ ...wiki.revisions.need(1), revision_no: 2 });
  wiki.revisions.need(1).content = '<p>The first words</p>';
  await openFirstPage('v4');

  step('a comment is refused, saved and resolved');
  const comment = page.getByRole('textbox', { name: 'Add a comment' });
  // The rule works once: Ctrl+Enter is refused, and the click on "Comment" below sends the same
  // text with success.
  v4.fail({ path: `${API}/comments/1/add`, times: 1 }, { status: 409, error: 'conflict' });
  await comment.fill('Is this still so?');
  await comment.press('Control+Enter');
  await page.getByText('conflict').waitFor();
  expect(await comment.inputValue()).toBe('Is this still so?');
  await button('Comment').click();
  await expect.poll(() => hasFocus(comment)).toBe(true); // the user can write the next comment
  await button('Add reaction').click();
  // The reaction is shown before the comments are loaded again. Otherwise the user would click once more and take it back.
  v4.delay({ path: `${API}/comments/1` }, 20_000);
  await button('React with 🎉').click();
  await page.getByRole('button', { name: '🎉', pressed: true }).waitFor({ timeout: 10_000 });
  // Lifts the delay of 20 seconds. The reaction had to appear within 10, so it cannot have come
  // from a reloaded list.
  v4.delay({ path: `${API}/comments/1` }, 0);
  // Not awaited here, because the next line uses the promise as the length of a delay. The second
  // click must not open the comment again.
  const clicks = button('Resolve comment').dblclick({ delay: 100 });
  v4.delay({ path: `${API}/comments/1`, times: 1 }, clicks); // until then, the comment stays under the pointer
  await clicks;
  await button('Show 1 resolved').waitFor();
  // The button that had the focus is gone with the comment. The focus has to land in the panel, or
  // keyboard users would lose their place.
  await expect.poll(() => hasFocus(page.getByRole('tabpanel', { name: 'Comments' }))).toBe(true);
  expect([...wiki.comments]).toMatchObject([{ is_resolved: true, reactions: [{ emoji: '🎉' }] }]);

  step('a half-written comment survives a reload');
  await comment.fill('Half written');
  addComment(colleagueOn(v4), firstPage(v4), 'It is.');
  await button('Reload page').click();
  // The colleague's comment proves that the reload has finished, so the next line does not look at
  // the field too early.
  await page.locator('.wiki-comment').getByText('It is.').waitFor();
  expect(await comment.inputValue()).toBe('Half written');

  step('action items');
  await showPanel('Actions');
  const action = page.getByRole('textbox', { name: 'New action item' });
  // The button can be clicked once the next item has been typed. Only then is the first one refused.
  v4.delay({ path: `${API}/action-items/save`, times: 1 }, button('Adding...').click());
  v4.fail({ path: `${API}/action-items/save`, times: 1 }, { status: 409, error: 'conflict' });
  await action.fill('Call the depot');
  await action.press('Enter');
  await action.fill('Ask the depot');
  // "Call the depot" was refused after the next item had been typed. That next item is saved, and
  // the refused text returns to the field instead of being lost.
  await expect.poll(() => action.inputValue()).toBe('Call the depot');
  await expect.poll(() => hasFocus(action)).toBe(true);
  await page.getByRole('checkbox', { name: 'Mark as done', checked: false }).click();
  await page.getByRole('checkbox', { name: 'Mark as open', checked: true }).waitFor();
  expect([...wiki.actions]).toMatchObject([{ text: 'Ask the depot', assignee_id: null, due_date: null, is_done: true }]);
  await button('Remove action item').click();
  await expect.poll(() => [...wiki.actions]).toEqual([]);

  step('a review of a page that has changed meanwhile');
  await showPanel('Review');
  await page.getByRole('textbox', { name: 'Note for the author' }).fill('Fine');
  // The app does not know of this change yet. An approval now would be for a text that the
  // reviewer has not seen, so the first click only brings the new text, and the second one
  // approves it.
  Object.assign(firstPage(v4), { content: 'Its author goes on.', modified: new Date().toISOString() });
  await button('Approve').click();
  await page.getByText('Somebody has changed this page meanwhile.').waitFor();
  await body().getByText('Its author goes on.').waitFor();
  await button('Approve').click();
  await page.getByRole('combobox', { name: 'Reviewer' }).click();
  await page.getByRole('option', { name: 'Bo Ray' }).click();
  await button('Request review').click();
  // The first review is the request made at the start of this test, so it is left out.
  await expect
    .poll(() => [...wiki.reviews].slice(1))
    .toMatchObject([
      { action: 'approve', note: 'Fine' },
      { action: 'submit', reviewer_id: 8 },
    ]);

  step('an earlier version is restored while another is open');
  await showPanel('History');
  await button(/^Version 1/).click();
  // The restore takes a second, which leaves time to close its dialog and open the one of version
  // 2 before it ends.
  v4.delay({ path: `${API}/revision-restore/1`, times: 1 }, 1000);
  await button('Restore this version').click();
  await page.keyboard.press('Escape');
  await button(/^Version 2/).click();
  await body().getByText('The first words').waitFor();
  expect(await page.getByRole('dialog', { name: /^Version 2/ }).isVisible()).toBe(true); // a save closes only its own dialog
  await page.keyboard.press('Escape');

  step('favourites, and what went to which server');
  await button('Add to favourites').click();
  await button('Watch this page').click();
  await expect.poll(() => [wiki.favourites.get(7), [...wiki.watches].length]).toEqual([['page:1'], 1]);
  // The user worked on a page of v4, so the desktop server may not have received a single POST for
  // its wiki.
  expect(desktop.log().filter(({ method, path }) => method === 'POST' && path.startsWith(API))).toEqual([]);
});

test('what a colleague has just resolved or ticked off stays so when the user clicks it too', async () => {
  const colleague = colleagueOn(desktop);
  const comment = addComment(colleague, firstPage(desktop), 'Is this so?');
  const item = addAction(colleague, firstPage(desktop), { text: 'Ask the depot', assignee_id: null, due_date: null });
  await openFirstPage();
  await button('Resolve comment').waitFor();
  // The record changes behind the app's back, so the page still offers "Resolve comment". A click
  // that merely toggled the state would open the comment again.
  comment.is_resolved = true;
  await button('Resolve comment').click();
  await button('Show 1 resolved').waitFor();
  await showPanel('Actions');
  const box = page.getByRole('checkbox', { name: 'Mark as done', checked: false });
  // The list must be on the screen before the delay below begins, or the item would take 20
  // seconds to appear.
  await box.waitFor();
  desktop.delay({ path: `${API}/action-items/1` }, 20_000); // or a reloaded list could show the tick just before the click
  item.is_done = true;
  await box.click();
  await page.getByRole('checkbox', { name: 'Mark as open', checked: true }).waitFor();
  expect([comment.is_resolved, item.is_done]).toEqual([true, true]);
});

test('the explorer keeps the two servers apart, even when one of them fails', async () => {
  const titles = [firstPage(desktop).title, firstPage(v4).title];
  await startAnew();
  await button('Wiki').click();
  // One search has to find pages of both servers, and each result must open the page of its own
  // server.
  await page.getByRole('textbox', { name: 'Search the wiki' }).fill('How');
  const showExplorer = () => page.getByRole('tab', { name: 'Wiki' }).click();
  for (const title of titles) {
    await page.getByRole('button', { name: title }).click();
    await page.getByRole('heading', { name: title }).waitFor();
    await showExplorer();
  }
  expect(await openTabs()).toEqual(expect.arrayContaining(titles));

  await page.getByRole('tab', { name: titles[1]! }).click();
  await button('Add to favourites').click();
  await button('Remove from favourites').waitFor();
  // The breadcrumb opens the tree at Vega only. Alpha, which belongs to the other server, stays
  // closed.
  await page.getByRole('navigation', { name: 'Breadcrumb' }).getByRole('button', { name: 'Vega' }).click();
  await button('Collapse Vega').waitFor();
  await button('Expand Alpha').waitFor();
  await page.getByRole('region', { name: 'Favourites' }).getByText(titles[1]!).waitFor();

  // "Reload" also finds new entries in a level of the tree that is closed.
  await button('Expand Alpha').click();
  await button('Collapse Alpha').click();
  await button('Collapse Vega').click();
  for (const server of [desktop, v4]) server.world.wiki.pages.add({ ...firstPage(server), title: `New on ${server.url}` });
  await button('Reload').click();
  await page.getByText(`New on ${v4.url}`).waitFor();
  await button('Expand Alpha').click();
  await page.getByText(`New on ${desktop.url}`).waitFor();
  await button('Collapse Alpha').click();
  await button('Expand Vega').click();

  // From here on every wiki request to v4 fails, while the desktop server still answers.
  v4.fail({ path: `${API}/**` }, { status: 500, error: 'The wiki is down.' });
  await button('Reload').click();
  await page.getByRole('region', { name: 'v4 production' }).getByText('The wiki is down.').waitFor();
  await button('Expand Alpha').waitFor();
  // What the server sent before stays in sight.
  await button('Collapse Vega').waitFor();
  await page.getByRole('region', { name: 'Favourites' }).getByText(titles[1]!).waitFor();

  desktop.world.wiki.pages.removeWhere(() => true);
  // The tab is still open although its page is gone from the server. Only the reload tells the app
  // so.
  await page.getByRole('tab', { name: titles[0]! }).click();
  await button('Reload page').click();
  await page.getByText('This page no longer exists, or it was archived.').waitFor();
});

test('a deleted page stays in sight while something that was written beside it is unsaved', async () => {
  await openFirstPage();
  const comment = page.getByRole('textbox', { name: 'Add a comment' });
  await comment.fill('Half written');
  desktop.world.wiki.pages.remove(1);
  await button('Reload page').click();
  await page.getByText('This page no longer exists, or it was archived.').waitFor();
  // The notice and the field are there together: the page is known to be gone, yet the draft can
  // still be copied.
  expect(await comment.inputValue()).toBe('Half written');
  // Emptying the field removes the last unsaved text, and with it the reason to keep the deleted
  // page in sight.
  await comment.fill('');
  await comment.waitFor({ state: 'detached' });
});

test('the note for a review that somebody else has ended stays readable until its writer discards it', async () => {
  addReview(colleagueOn(desktop), firstPage(desktop), { action: 'submit', reviewer_id: 7, note: '' });
  await openFirstPage();
  await showPanel('Review');
  await page.getByRole('textbox', { name: 'Note for the author' }).fill('Step 2 is wrong');
  // This ends the review in the user's name, person 7, while the note for it is still being
  // written.
  addReview(colleagueOn(desktop), firstPage(desktop), { action: 'approve', reviewer_id: 7, note: '' });
  await button('Reload page').click();
  // The offer to request a new review shows that the app has noticed the end of the old one. The
  // note no longer has a field to be sent from, but its text must stay.
  await button('Request review').waitFor();
  await page.getByText('Step 2 is wrong').waitFor();
  await button('Discard').click();
  await page.getByText('Step 2 is wrong').waitFor({ state: 'detached' });
});

test('a server that does not answer delays nothing of the other, and its wiki does not look empty', async () => {
  // The waits below allow 20 and 15 seconds. Both are shorter than this delay, so they succeed
  // only if the desktop server's results do not wait for v4.
  v4.delay({ path: `${API}/**` }, 40_000);
  await startAnew();
  await button('Wiki').click();
  await button('Expand Alpha').waitFor({ timeout: 20_000 });
  await page.getByRole('textbox', { name: 'Search the wiki' }).fill('How');
  await page.getByRole('button', { name: firstPage(desktop).title }).waitFor({ timeout: 15_000 });
  await page.getByRole('textbox', { name: 'Search the wiki' }).fill('');
  // v4 has not answered yet, so the app cannot know whether there is something to review and must
  // not claim that there is nothing.
  expect(await page.getByText('Nothing to review.').count()).toBe(0);
});

test('the wiki of a server that is down does not look empty', async () => {
  const fail = (server: StandIn, ...paths: string[]) => {
    for (const path of paths) server.fail({ path: `${API}/${path}` }, { status: 500, error: 'The wiki is down.' });
  };
  // The same message can stand in several places at once, and Playwright refuses a locator with
  // several matches, hence first().
  const said = (where: Locator | typeof page = page) => where.getByText('The wiki is down.').first().waitFor();
  await startAnew();
  await button('Wiki').click();
  // Seen while both servers work, so that its absence after the failure is known to come from the
  // failure.
  await page.getByText('Nothing to review.').waitFor();
  fail(v4, 'my-work');
  await button('Reload').click();
  await page.getByText('v4 production: The wiki is down.').waitFor();
  // The desktop server still reports no work, but with half of the answer missing the list may not
  // be called empty.
  expect(await page.getByText('Nothing to review.').count()).toBe(0);
  await page.getByRole('alert').getByRole('button', { name: 'Retry' }).waitFor();
  v4.reset();
  await page.getByRole('alert').getByRole('button', { name: 'Retry' }).click();
  await page.getByText('Nothing to review.').waitFor();

  fail(desktop, 'explorer/children', 'explorer/search');
  fail(v4, 'explorer/search');
  await page.getByRole('button', { name: 'Alpha', exact: true }).last().click();
  await said(page.getByRole('alert'));
  await button('Expand Alpha').waitFor();
  await page.getByRole('textbox', { name: 'Search the wiki' }).fill('How');
  // One message names both servers, so the user can tell that neither search worked.
  await page.getByText('Desktop server: The wiki is down. v4 production: The wiki is down.').waitFor();

  fail(desktop, 'backlinks/1', 'attachments/1', 'review/1/events', 'mention');
  await openFirstPage();
  await showPanel('Links');
  // Links and attachments fail separately, so each shows an alert of its own.
  await expect.poll(() => page.getByRole('alert').filter({ hasText: 'The wiki is down.' }).count()).toBe(2);
  await showPanel('Review');
  await said(page.getByRole('alert'));
});
