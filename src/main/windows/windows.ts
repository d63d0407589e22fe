// The sign-in window, and the window with the server's own pages.
import type { AppWindow, PageBridge, ViewSetup, Windows } from '../../platform/platform.js';
import { LIVE_SESSION_PARTITION, SESSION_PARTITION } from '../servers/cookie-stores.js';
import { V4_IS_DESKTOP, type DataSource } from '../servers/data-source.js';
import { EMBEDDED_LOGIN_ORIGINS, guardNavigation, type GuardContext } from './navigation-guard.js';
import { OneWindow } from './one-window.js';
import type { Settings } from '../settings.js';
import { LOGIN_PATHS, hasLoginPath, tryParse } from '../servers/urls.js';
import { MAIN_WINDOW_DEFAULT, restoredWindowState, trackWindowState } from './window-state.js';

export const SIGN_IN_PAGE = '/signin.html';
const SIGNIN_WINDOW_SIZE = { width: 440, height: 620 };
const SIGNIN_WINDOW_MIN_SIZE = { width: 380, height: 600 };

/** The address of our page that frames one page of a server. */
const framed = (url: string, title: string) => `/server.html?${new URLSearchParams({ url, title }).toString()}`;

/**
 * Derived from the returned object, so a method added there becomes part of the type.
 */
export type AppWindows = ReturnType<typeof createWindows>;

export function createWindows(options: {
  windows: Windows;
  settings: Settings;
  signInBridge: PageBridge;
  /** What the server's pages can see of the app. */
  webGlobals: Record<string, unknown>;
  openExternalSafely: (url: string) => void;
  data: Pick<DataSource, 'desktopIsV4' | 'liveStatus'>;
  liveServer: string;
}) {
  const { windows, settings, openExternalSafely, data, liveServer } = options;
  const signIn = new OneWindow();
  const connect = new OneWindow();
  // `openMainWindow` replaces this holder, so everything below must read the variable when called
  // and not keep the instance.
  let classic = new OneWindow();

  async function openSignInWindow(): Promise<AppWindow> {
    // The callback runs only if no sign-in window exists or is being opened. Otherwise the present
    // one is brought to the front.
    return signIn.open(async () => {
      const w = await windows.open({
        page: SIGN_IN_PAGE,
        bridge: options.signInBridge,
        bounds: SIGNIN_WINDOW_SIZE,
        minSize: SIGNIN_WINDOW_MIN_SIZE,
      });
      w.onLink(openExternalSafely);
      return w;
    });
  }

  /** Shows the server's own pages, beginning with its login page. Replaces an open window of this kind. */
  async function openMainWindow(context: GuardContext): Promise<void> {
    // A fresh holder is needed because `open` on the old one would merely focus its window. From
    // here on, `getMainWindow` answers for the new window and returns null until it is open.
    const old = classic;
    const current = (classic = new OneWindow());
    await current.open(async () => {
      const state = await restoredWindowState(settings, windows);
      const w = await windows.open({
        ...MAIN_WINDOW_DEFAULT,
        ...state,
        page: framed(context.serverOrigin + LOGIN_PATHS[0], 'Quorvel'),
        // Each call builds its guard around the same context object, so when one view ends the
        // login phase, it has ended for all of them.
        attach: () => ({
          partition: SESSION_PARTITION,
          globals: options.webGlobals,
          popupGlobals: options.webGlobals,
          ...guardNavigation(context, openExternalSafely),
        }),
      });
      trackWindowState(settings, w);
      w.onLink(openExternalSafely);
      return w;
    });
    // The old window goes only after the new one is open, so the user is not left without a window
    // in between.
    await old.destroy();
  }

  /**
   * Opens the window in which the user connects v4 production, on its own login page. The app reads nothing there, and only keeps
   * the cookies. Returns true when connected; false if the user closes the window first, or it was open already.
   */
  async function signInLive(parent: AppWindow | null, localOrigin: string): Promise<boolean> {
    if (data.desktopIsV4(localOrigin)) throw new Error(V4_IS_DESKTOP);
    const already = connect.get();
    // `get` is also null while the window is still being opened. A second call then joins that
    // opening through `connect.open`, and its own promise resolves to false when the window
    // closes.
    if (already) {
      await already.focus();
      return false;
    }
    const allowed = [liveServer, ...(EMBEDDED_LOGIN_ORIGINS[liveServer] ?? [])];
    return new Promise<boolean>((resolve, reject) => {
      // The order matters: destroying the window triggers the close handler below, which resolves
      // with false. A promise settles only once, so the earlier true stands, and repeated calls
      // change nothing.
      const finish = (connected: boolean) => {
        resolve(connected);
        void connect.destroy();
      };
      const setup: ViewSetup = {
        partition: LIVE_SESSION_PARTITION,
        guard: {
          // Pages are compared by their whole origin, so another port or subdomain counts as
          // outside. Such a page is refused, and is passed to `openExternalSafely` only if the
          // view may open something.
          navigate(url, _, view) {
            const inside = allowed.includes(tryParse(url)?.origin ?? '');
            if (!inside && view.mayOpen()) openExternalSafely(url);
            return inside;
          },
          open(url) {
            openExternalSafely(url);
            return null;
          },
        },
        // Having left the login page does not prove a sign-in, so the status is asked too. If it
        // says no, the window stays open and the next navigation asks again.
        attached: view =>
          void view.onNavigated(url => {
            if (tryParse(url)?.origin !== liveServer || hasLoginPath(url)) return;
            void data.liveStatus().then(status => status.signedIn && finish(true));
          }),
      };
      // A window that is already closed when the opening ends gives false at once. A failed
      // opening rejects the promise, so the caller always gets an outcome from this chain or from
      // `finish`.
      connect
        .open(async () => {
          // The window is 680 wide (440 + 240) and 620 high. Without a parent, the spread adds no
          // key at all.
          const w = await windows.open({
            page: framed(liveServer + LOGIN_PATHS[0], 'Connect Quorvel v4'),
            bounds: { width: SIGNIN_WINDOW_SIZE.width + 240, height: SIGNIN_WINDOW_SIZE.height },
            ...(parent && { parent }),
            attach: () => setup,
          });
          w.onLink(openExternalSafely);
          return w;
        })
        .then(w => (w.closed ? resolve(false) : w.onClosed(() => resolve(false))))
        .catch(reject);
    });
  }

  return {
    openSignInWindow,
    openMainWindow,
    signInLive,
    getMainWindow: () => classic.get(),
    closeMainWindow: () => classic.destroy(),
    closeSignInWindow: () => signIn.destroy(),
    // Compares identity with the open sign-in window. If there is none, `get` returns null and no
    // sender matches.
    isSignInSender: (from: AppWindow) => from === signIn.get(),
    async focusExisting(): Promise<void> {
      // The window with the server's pages comes first, then the sign-in window. Without either,
      // nothing happens.
      await (classic.get() ?? signIn.get())?.focus();
    },
  };
}
