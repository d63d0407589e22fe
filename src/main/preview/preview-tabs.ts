// The open preview tabs: on which of them agents act, and which the user has taken away from them.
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
/** The beginning of the id of a request from an agent outside the app's terminals. */
const CHAT_REQUEST = 'chat-';

export interface PreviewTabEntry {
  readonly tabId: string;
  readonly view: View;
  /** The id of the agent's request that opened the tab; empty if the user opened it. */
  readonly requestId: string;
  /** Oldest first. */
  readonly consoleLog: readonly ConsoleEntry[];
  /** The selector of the element that was last clicked or typed into, for bug reports. */
  lastSelector: string | null;
  /** The size at the last click, such as "1280x720". */
  viewport: string | null;
  detach: Off;
}

export interface PreviewTabsOptions {
  views: Pick<Views, 'get' | 'onOpening'>;
  getWorkbench: () => AppWindow | null;
  push: Push;
  /** Whether a program still runs in the terminal that a request has named. */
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
  /** By the tab's id, since a stop has to stay when the tab moves to the split view. */
  const stoppedTabs = new Set<string>();
  /** Never a tab that an agent in a terminal has opened for itself. */
  let latest: PreviewTabEntry | undefined;
  let pendingOpen: { requestId: string; resolve: (opened: true) => void } | undefined;

  // Collected before the tab registers, which it does when its document is ready. A page may have failed, and said why, before.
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
   * Agents in a terminal act only on the preview that they have opened. Otherwise one could click in the page of another. All
   * other agents act on the preview that was ready last.
   */
  const previewOf = (terminal: string) =>
    terminal ? [...previews.values()].find(({ requestId }) => requestId === terminal) : latest;

  /** Returns the tab on which an agent acts. Call this again after every `await`, since the tab may have been closed or stopped. */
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

  /** Whether no agent can reach the preview any more, and the user has not used it. */
  const isLeftBehind = (tab: PreviewTabEntry) =>
    isOfTerminal(tab) && !isTerminalOpen(tab.requestId) && !tab.view.touched && !stoppedTabs.has(tab.tabId);

  /** Makes the workbench open a tab. When this resolves, agents act on that tab. */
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
