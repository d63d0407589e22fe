// Situations that are hard to create with a real page: several tabs, timeouts and huge pictures.
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { newFolder } from '../../../dev/test-folder.js';
import { BROWSER_LIMITS, PREVIEW_PARTITION, type PreviewOpenRequest } from '../../contract/browser.js';
import type { Push } from '../../contract/channels.js';
import type { AppWindow, ConsoleEntry, View } from '../../platform/platform.js';
import { Signal } from '../../system/signal.js';
import { openSettings } from '../settings.js';
import { createBrowserAgent } from './browser-agent.js';
import { createPreviewTabs } from './preview-tabs.js';
import { createPreview } from './preview.js';

const ADDRESS = 'http://localhost:5173/';

/**
 * Builds real preview tabs around fake views. A view's id is its index in `opened`, and the views
 * share one `window` object with `getWorkbench`, because `register` compares windows by identity.
 */
function workbench() {
  const window = {} as AppWindow;
  const opened: View[] = [];
  const opening = new Signal<[View]>();
  const terminals = new Set<string>();
  const asked: PreviewOpenRequest[] = [];
  // Records the requests for a tab but opens none. A test has to register a tab with the recorded
  // request's id itself, or the open runs into its timeout.
  const push: Push = async (channel, payload) => void (channel === 'browser:open' && asked.push(payload as PreviewOpenRequest));
  const options = {
    views: { get: (id: number) => opened[id], onOpening: opening.on },
    getWorkbench: () => window,
    push,
    isTerminalOpen: (terminal: string) => terminals.has(terminal),
  };
  const tabs = createPreviewTabs(options);

  function openView(more: object = {}) {
    const [logged, destroyed] = [new Signal<[ConsoleEntry]>(), new Signal()];
    const cookieStore = { partition: PREVIEW_PARTITION };
    // `more` is spread last, so a test can replace any of these defaults, even the window or the
    // partition.
    const view = { window, cookieStore, url: ADDRESS, onConsole: logged.on, onDestroyed: destroyed.on, ...more } as View;
    const id = opened.push(view) - 1;
    // This starts the console log of the view. Without it, `register` would find no log and refuse
    // the view.
    opening.emit(view);
    return {
      id,
      destroy: () => destroyed.emit(),
      log: (text: string) => logged.emit({ level: 'info', text, source: '', line: 0 }),
    };
  }
  const agentOf = (terminal: string) => createBrowserAgent({ tabs, terminal, push: options.push, evalEnabled: () => false });
  return { options, terminals, asked, tabs, openView, agent: agentOf(''), agentOf };
}

test('agents act on the tab that was ready last, then on the newest of the others, and only on previews of the workbench', () => {
  const { tabs, openView } = workbench();
  const [a, b, c] = [openView(), openView(), openView()];
  for (const [tabId, { id }] of Object.entries({ a, b, c })) tabs.register(tabId, id);
  // The same view under the same id keeps its entry and its place in the map, but becomes the
  // latest tab.
  tabs.register('a', a.id);
  expect(tabs.target().tabId).toBe('a');
  a.destroy();
  // Once the latest tab is gone, the last one in the map's order follows. Of b and c, that is c.
  expect(tabs.target().tabId).toBe('c');

  // The first view gets no console log because of its partition. The second has a window that
  // looks the same but is another object.
  for (const other of [{ cookieStore: { partition: 'persist:quorvel' } }, { window: {} }])
    expect(() => tabs.register('d', openView(other).id)).toThrow('This is not a dev-server preview.');
  // Registering does not look at the address. `target` does so on every call, since a page can
  // navigate later.
  tabs.register('e', openView({ url: 'https://elsewhere.test/' }).id);
  expect(() => tabs.target()).toThrow('The preview is not on a localhost page');
});

test('the preview that an agent in a terminal has opened is for that agent alone', async () => {
  const { tabs, openView } = workbench();
  const terminal = '4c1f0a52-7a0e-4d0e-9a52-0c3f5d1e7b11';
  tabs.register('mine', openView().id);
  const theirs = openView();
  // The request id is not empty and lacks the chat prefix, so this tab belongs to the terminal and
  // does not become the latest.
  tabs.register('theirs', theirs.id, terminal);
  expect([tabs.target().tabId, tabs.target(terminal).tabId]).toEqual(['mine', 'theirs']);
  // The terminal's tab is still open, but it is passed over when a new latest tab is sought, so
  // other agents have none.
  tabs.unregister('mine');
  expect(() => tabs.target()).toThrow('No preview is open.');
});

test('an agent takes over the preview that an ended terminal has left, unless the user has used it or taken it away', async () => {
  const { terminals, asked, tabs, openView, agentOf } = workbench();
  // Three of the tabs each break one condition for being left behind: a running terminal, a stop
  // by the user, or use by the user. The tab `left` breaks none.
  const left = { running: {}, stopped: {}, touched: { touched: true }, left: {} };
  for (const [tabId, more] of Object.entries(left)) tabs.register(tabId, openView(more).id, `terminal of ${tabId}`);
  for (const terminal of ['terminal of running', 'next']) terminals.add(terminal);
  tabs.setStopped('stopped', true);
  const opening = agentOf('next').open(ADDRESS).catch(String);
  // No `await` comes before this check, so the request must be pushed before `open` first yields.
  expect(asked).toMatchObject([{ requestId: 'next', leftBehind: ['left'] }]);
  // A new view under the old tab id replaces the entry, which now carries the request id `next`.
  // That also ends the waiting open.
  tabs.register('left', openView({ run: async () => {} }).id, 'next');
  await opening;
  void agentOf('another').open(ADDRESS).catch(String);
  // `left` now belongs to `next`, whose terminal is running, so it is no longer on offer.
  expect(asked[1]).toMatchObject({ requestId: 'another', leftBehind: [] });
});

test('the console has the newest messages of the view, including those from before it was ready', async () => {
  const { tabs, openView, agent } = workbench();
  const view = openView();
  // The loop includes the limit itself, so it logs one message too many and message 0 is dropped.
  for (let at = 0; at <= BROWSER_LIMITS.consoleMax; at++) view.log(String(at));
  tabs.register('a', view.id);
  // Registering the same view again must not clear its log, whereas another view under the same
  // id, as below, brings its own empty one.
  tabs.register('a', view.id);
  expect((await agent.consoleMessages(BROWSER_LIMITS.consoleMax))[0]).toBe('[info] 1');
  tabs.register('a', openView().id);
  expect(await agent.consoleMessages(undefined)).toEqual([]);
});

test('for closed tabs, only the newest stops are remembered; for an open tab, always', () => {
  const { tabs, openView } = workbench();
  const { id } = openView();
  tabs.register('open', id);
  tabs.setStopped('open', true);
  // Together with `open` this makes 101 stops. Pruning goes from the oldest, skips `open` because
  // it is registered, deletes `closed-0`, and ends at 100.
  for (let at = 0; at < 100; at++) tabs.setStopped(`closed-${at}`, true);
  expect(['open', 'closed-0', 'closed-1'].map(tabId => tabs.register(tabId, id).stopped)).toEqual([true, false, true]);
});

test('an agent does not wait for ever, and does not use a tab that the user has opened', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { tabs, openView, agent } = workbench();
  const opening = agent.open(ADDRESS).catch(String);
  // The first request is still pending, so this one fails at once and needs no timer.
  await expect(agent.open(ADDRESS)).rejects.toThrow('A preview tab is already opening.');
  const never = () => new Promise(() => {});
  // Registered without a request id, this tab does not answer the pending open, but it becomes the
  // latest, so the next two calls act on it. Its promises never settle, which leaves timeouts as
  // the one way out.
  tabs.register('mine', openView({ run: never, load: never }).id);
  const waits = Promise.all([opening, agent.snapshot().catch(String), agent.open(ADDRESS).catch(String)]);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await waits).toEqual([
    'Error: The preview tab did not open in time.',
    'Error: The page did not answer in time.',
    `Error: Could not load ${ADDRESS}: timed out. Is the dev server running?`,
  ]);
});

test('a page that is loading is read when it is there, and never returns the error of a script', async () => {
  const { tabs, openView, agent } = workbench();
  let failures = 1;
  const run = async () => {
    // The count is compared before it is lowered, so with 1 the first run fails and the second
    // succeeds.
    if (failures-- > 0) throw new Error("TypeError: Failed to execute 'createTreeWalker' on 'Document'");
    return { title: 'Shop', text: 'Cart', refs: 0 };
  };
  tabs.register('a', openView({ run }).id);
  expect((await agent.snapshot()).text).toContain('Page: Shop');
  // Enough failures to outlast the retries of both calls below, which must hide the script's own
  // message.
  failures = 9;
  await expect(agent.snapshot()).rejects.toThrow('The page was loading anew. Take a new browser_snapshot.');
  await expect(agent.click(1)).rejects.toThrow('The page was loading anew. Take a new browser_snapshot.');
});

test('a screenshot is made narrower until it fits, but not below the minimum width', async () => {
  const { tabs, openView, agent } = workbench();
  function screenshotWith(bytesPerColumn: number) {
    // The size grows in step with the width asked for. At 1400 bytes per column, 1280 columns give
    // 1,792,000 bytes and 720 give 1,008,000.
    const capture: View['capture'] = async ({ maxWidth: width = 0 } = {}) => ({
      png: new Uint8Array(width * bytesPerColumn),
      width,
      height: 1,
    });
    tabs.register('a', openView({ capture }).id);
    return agent.screenshot();
  }
  expect((await screenshotWith(1)).width).toBe(1280);
  expect((await screenshotWith(1400)).width).toBe(720);
  // 320 columns make 1,024,000 bytes here and 1,056,000 in the next case, so the size limit has to
  // lie between the two.
  expect((await screenshotWith(3200)).width).toBe(320);
  await expect(screenshotWith(3300)).rejects.toThrow('The screenshot is too large even after scaling down.');
});

test('scripts are allowed only if the setting is exactly true', async () => {
  const settings = openSettings(join(newFolder(), 'settings.json'));
  // The text 'true' is truthy, so a loose check of the setting would let the script run.
  settings.set({ browserAgentEval: 'true' });
  await expect(
    createPreview({ ...workbench().options, settings })
      .browser('')
      .evaluate('1'),
  ).rejects.toThrow('browser_eval is off.');
});
