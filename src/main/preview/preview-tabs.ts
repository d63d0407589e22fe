// The preview tabs that are open, which of them agents act on, and which the user has taken away from them.
import { randomUUID } from 'node:crypto';
import { BROWSER_LIMITS, isLocalPreviewUrl, type AgentControl } from '../../contract/browser.js';
import type { Push } from '../../contract/channels.js';
import { cut } from '../../contract/text.js';
import type { AppWindow, ConsoleEntry, Off, View, Views } from '../../platform/platform.js';
import { within } from '../../system/signal.js';
import { isPreviewContents } from './preview-session.js';

const TAB_ID_PATTERN = /^[\w-]{1,80}$/;
const MAX_STOPPED_TABS = 100;
const OPEN_TIMEOUT_MS = 15_000;
const SOURCE_CHARS = 200;
/** Begins the request of an agent that runs in no terminal. */
const CHAT_REQUEST = 'chat-';

export interface PreviewTabEntry {
  readonly tabId: string;
  readonly view: View;
  /** Of the agent's call that opened the tab; empty when the user did. */
  readonly requestId: string;
  /** Oldest first. */
  readonly consoleLog: readonly ConsoleEntry[];
  /** Of the element that was last clicked or typed into, for bug reports. */
  lastSelector: string | null;
  /** Such as "1280x720", at the last click. */
  viewport: string | null;
  detach: Off;
}

export interface PreviewTabsOptions {
  views: Pick<Views, 'get' | 'onOpening'>;
  getWorkbench: () => AppWindow | null;
  push: Push;
  /** Whether a program still runs in the terminal of which a request has told. */
  isTerminalOpen: (terminal: string) => boolean;
}

export type PreviewTabs = ReturnType<typeof createPreviewTabs>;

const isOfTerminal = ({ requestId }: PreviewTabEntry) => requestId !== '' && !requestId.startsWith(CHAT_REQUEST);

function assertTabId(tabId: string): void {
  if (!TAB_ID_PATTERN.test(tabId)) throw new Error('Unknown preview tab.');
}

function followConsole(view: View): ConsoleEntry[] {
  const log: ConsoleEntry[] = [];
  view.onConsole(entry => {
    log.push({
      ...entry,
      text: cut(entry.text, BROWSER_LIMITS.consoleTextChars),
      source: cut(entry.source, SOURCE_CHARS),
    });
    if (log.length > BROWSER_LIMITS.consoleMax) log.shift();
  });
  return log;
}

export function createPreviewTabs({ views, getWorkbench, push, isTerminalOpen }: PreviewTabsOptions) {
  const previews = new Map<string, PreviewTabEntry>();
  /** By tab, not by view: a stop has to outlive the move of its tab to the split view. */
  const stoppedTabs = new Set<string>();
  /** Never one that an agent in a terminal has opened for itself. */
  let latest: PreviewTabEntry | undefined;
  let pendingOpen: { requestId: string; resolve: (opened: true) => void } | undefined;

  // A tab registers when its document is ready. By then a page that fails as it starts has long said why.
  const consoleLogs = new WeakMap<View, ConsoleEntry[]>();
  views.onOpening(view => {
    if (isPreviewContents(view)) consoleLogs.set(view, followConsole(view));
  });

  function unregister(tabId: string): void {
    previews.get(tabId)?.detach();
    previews.delete(tabId);
    if (latest?.tabId === tabId) latest = [...previews.values()].findLast(tab => !isOfTerminal(tab));
  }

  function register(tabId: string, contentsId: number, requestId = ''): AgentControl {
    assertTabId(tabId);
    const view = views.get(contentsId);
    const consoleLog = view && consoleLogs.get(view);
    if (!consoleLog || view.window !== getWorkbench()) throw new Error('This is not a dev-server preview.');
    let tab = previews.get(tabId);
    if (tab?.view !== view) {
      unregister(tabId);
      const detach = view.onDestroyed(() => unregister(tabId));
      tab = { tabId, view, requestId, consoleLog, lastSelector: null, viewport: null, detach };
      previews.set(tabId, tab);
    }
    if (!isOfTerminal(tab)) latest = tab;
    if (pendingOpen?.requestId === requestId) pendingOpen.resolve(true);
    return { stopped: stoppedTabs.has(tabId) };
  }

  function pruneStoppedTabs(): void {
    for (const tabId of stoppedTabs) {
      if (stoppedTabs.size <= MAX_STOPPED_TABS) return;
      if (!previews.has(tabId)) stoppedTabs.delete(tabId);
    }
  }

  function setStopped(tabId: string, stopped: boolean): AgentControl {
    assertTabId(tabId);
    if (stopped) stoppedTabs.add(tabId);
    else stoppedTabs.delete(tabId);
    pruneStoppedTabs();
    return { stopped: stoppedTabs.has(tabId) };
  }

  /**
   * The agents of a terminal have the preview that they opened, or one could click in the page of another. All others act on the
   * one that was ready last.
   */
  const previewOf = (terminal: string) =>
    terminal ? [...previews.values()].find(({ requestId }) => requestId === terminal) : latest;

  /** The tab that an agent acts on. Ask again after every wait: it may have been closed or stopped meanwhile. */
  function target(terminal = '', { anyAddress = false } = {}): PreviewTabEntry {
    const tab = previewOf(terminal);
    if (!tab) throw new Error('No preview is open. Call browser_open with a localhost URL first.');
    if (stoppedTabs.has(tab.tabId))
      throw new Error('The user stopped agent control of this preview. Ask them to allow it again from the preview banner.');
    if (tab.view.destroyed) {
      unregister(tab.tabId);
      throw new Error('The preview tab was closed. Call browser_open again.');
    }
    if (!anyAddress && !isLocalPreviewUrl(tab.view.url))
      throw new Error('The preview is not on a localhost page, so agents cannot use it. Call browser_open with a localhost URL.');
    return tab;
  }

  /** A preview that no agent can reach any more, and that the user has not made their own. */
  const isLeftBehind = (tab: PreviewTabEntry) =>
    isOfTerminal(tab) && !isTerminalOpen(tab.requestId) && !tab.view.touched && !stoppedTabs.has(tab.tabId);

  /** Has the workbench open a tab, which is the target when this resolves. */
  async function requestPreviewTab(terminal: string, url: string): Promise<void> {
    if (!getWorkbench()) throw new Error('The Quorvel window is not open.');
    if (pendingOpen) throw new Error('A preview tab is already opening. Try again in a moment.');
    const requestId = terminal || CHAT_REQUEST + randomUUID();
    const registered = new Promise<true>(resolve => {
      pendingOpen = { requestId, resolve };
    });
    const left = terminal ? [...previews.values()].filter(isLeftBehind) : [];
    void push('browser:open', { url, requestId, leftBehind: left.map(({ tabId }) => tabId) });
    const opened = await within(OPEN_TIMEOUT_MS, registered, false);
    pendingOpen = undefined;
    if (!opened) throw new Error('The preview tab did not open in time.');
  }

  return { register, unregister, setStopped, target, requestPreviewTab, previewOf };
}
