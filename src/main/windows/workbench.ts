// The workbench window, which shows the app to a signed-in user.
import { PREVIEW_PARTITION } from '../../contract/browser.js';
import type { Push } from '../../contract/channels.js';
import { THEME_SOURCES, type ThemeSource } from '../../contract/shell.js';
import type { AppWindow, PageBridge, Platform, View, ViewSetup } from '../../platform/platform.js';
import { Signal, within } from '../../system/signal.js';
import { SESSION_PARTITION } from '../servers/cookie-stores.js';
import { guardNavigation } from './navigation-guard.js';
import { OneWindow } from './one-window.js';
import type { Settings } from '../settings.js';
import { isServerUrl } from '../servers/urls.js';
import { MAIN_WINDOW_DEFAULT, restoredWindowState, trackWindowState } from './window-state.js';

const UI_LOAD_RETRY_BUTTON = 0;
const UI_LOAD_QUIT_BUTTON = 1;
/** The longest wait for a page that may hang, when the app ends. On a busy computer, a page that works needs seconds. */
const LAST_CHANGES_MS = 8000;
/** The same before a new sign-in, which begins only when the old window has gone. */
const SIGN_IN_WAITS_MS = 2000;

export const WORKBENCH_PAGE = '/index.html';

export type Workbench = ReturnType<typeof createWorkbench>;

export function createWorkbench(options: {
  platform: Platform;
  settings: Settings;
  bridge: PageBridge;
  /** What pop-ups of the server's pages can see of the app. Web tabs see nothing. */
  webGlobals: Record<string, unknown>;
  openExternalSafely: (url: string) => void;
  /** Returns how to set up a dev-server preview that starts at this address; null refuses it. */
  previewSession: (url: string) => ViewSetup | null;
  /** Called when the user closes the window. */
  mayClose: (window: AppWindow) => Promise<boolean>;
  /** Called before the page is reloaded. `message` is the question if work is running. */
  mayReload: (window: AppWindow, message?: string) => Promise<boolean>;
  /** Whether the server has ended the session, so that the sign-in will replace the workbench. */
  isSessionEnding: () => boolean;
  /** Ends all chats and terminals when the user signs out. */
  stopWork: () => void;
}) {
  const { platform, settings, openExternalSafely } = options;
  const workbench = new OneWindow();
  const pageEnded = new Signal();

  const push: Push = async (channel, payload) => workbench.get()?.push(channel, payload);

  /** Lets the page save what is in its fields. */
  const takeLastChanges = (limit = LAST_CHANGES_MS) => within(limit, push('storage:quitting', undefined), undefined);

  async function mayReload(message?: string): Promise<boolean> {
    const window = workbench.get();
    return window !== null && options.mayReload(window, message);
  }
  async function reloadUi({ message, fresh = false }: { message?: string; fresh?: boolean } = {}): Promise<void> {
    if (await mayReload(message)) await workbench.get()?.reload({ fresh });
  }

  async function showUiLoadError(url: string, name: string): Promise<void> {
    const pressed = await platform.dialogs.message({
      kind: 'error',
      message: 'Quorvel could not load its interface.',
      detail: `${name} (${url})`,
      buttons: ['Try again', 'Quit'],
      defaultId: UI_LOAD_RETRY_BUTTON,
      cancelId: UI_LOAD_QUIT_BUTTON,
    });
    if (pressed === UI_LOAD_RETRY_BUTTON) await reloadUi();
    else await platform.app.quit();
  }

  async function mayLeave({ title, window }: View): Promise<boolean> {
    const reason = options.isSessionEnding() ? 'Your session ended, and you need to sign in again. ' : '';
    const pressed = await platform.dialogs.message({
      kind: 'warning',
      message: `${reason}Leave "${title}"?`,
      detail: 'What you have entered there may not be saved.',
      buttons: ['Leave', 'Cancel'],
      parent: window,
    });
    return pressed === 0;
  }

  function openWorkbench(serverOrigin: string, onSessionExpired: () => void): Promise<AppWindow> {
    /** Whatever partition a web tab asks for, it gets that of the signed-in user, and only for pages of the server. */
    function serverSession(url: string): ViewSetup | null {
      if (!isServerUrl(url, serverOrigin)) return null;
      const context = { serverOrigin, embeddedLogin: false, onSessionExpired, onSignedIn: () => {} };
      return {
        partition: SESSION_PARTITION,
        popupGlobals: options.webGlobals,
        mayLeave,
        ...guardNavigation(context, openExternalSafely),
      };
    }

    return workbench.open(async () => {
      const state = await restoredWindowState(settings, platform.windows);
      const w = await platform.windows.open({
        ...MAIN_WINDOW_DEFAULT,
        ...state,
        page: WORKBENCH_PAGE,
        bridge: options.bridge,
        attach: ({ partition, url }) => (partition === PREVIEW_PARTITION ? options.previewSession(url) : serverSession(url)),
      });
      trackWindowState(settings, w);
      w.onClosing(() => options.mayClose(w));
      w.onPageEnded(() => void pageEnded.emit());
      w.onLink(openExternalSafely);
      w.onLoadFailed(e => {
        if (e.mainFrame && !e.aborted) void showUiLoadError(e.url, e.name);
      });
      return w;
    });
  }

  return {
    openWorkbench,
    getWorkbench: workbench.get,
    push,
    /** The page has reloaded, crashed or closed. Work that only the page could show has to end. */
    onPageEnded: pageEnded.on,
    takeLastChanges,
    async closeWorkbench() {
      options.stopWork();
      await takeLastChanges(SIGN_IN_WAITS_MS);
      return workbench.destroy();
    },
    mayReload,
    /** Does nothing if the user wants running work to continue. */
    reloadUi,
    async applyTheme(theme: string): Promise<{ dark: boolean }> {
      const known = THEME_SOURCES.includes(theme as ThemeSource) ? (theme as ThemeSource) : 'system';
      await platform.system.setTheme(known);
      return { dark: await platform.system.dark() };
    },
  };
}
