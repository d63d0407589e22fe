// Opens and closes the sign-in window, the server's login pages and the workbench, and ends sessions. The next window always
// opens before the last one closes, or the app would quit.
import type { SignInViewState } from '../../contract/signin.js';
import type { AppWindow, CookieStores } from '../../platform/platform.js';
import type { SignInGrant } from '../servers/api-bridge.js';
import type { Auth } from './auth.js';
import { SESSION_PARTITION } from '../servers/cookie-stores.js';
import type { ConnectionOwner } from '../servers/connection-owner.js';
import type { DataSource } from '../servers/data-source.js';
import type { Settings } from '../settings.js';
import { LOGOUT_PATH, normalizeServerUrl } from '../servers/urls.js';
import type { AppWindows } from '../windows/windows.js';
import type { Workbench } from '../windows/workbench.js';

/** The pause after the first "Cancel". The user may have pressed it by accident, while typing. */
const ASK_SOON_MS = 60_000;
/** The pause after each further "Cancel": the user wants to finish something before signing in again. */
const ASK_AGAIN_MS = 10 * 60_000;

export function createSessionController(options: {
  settings: Settings;
  cookieStores: CookieStores;
  auth: Auth;
  exchangeCode: (grant: SignInGrant) => Promise<boolean>;
  data: DataSource;
  windows: AppWindows;
  workbench: Workbench;
  /** Agent tracking runs only while the user is signed in. */
  stopTracking: () => void;
  owner: ConnectionOwner;
  /** Called after each sign-in, which may be that of another user. */
  onSignedIn: () => void;
  /** Called when the user wants to sign out, which closes all tabs. */
  maySignOut: () => Promise<boolean>;
  /** Called when the server has ended the session. This can happen at any time, even in the middle of long work. */
  maySignInAgain: (window: AppWindow) => Promise<boolean>;
  /** Whether this question or the one before a quit is open. */
  isAsking: () => boolean;
  defaultServer: string;
  serverOrigin: () => string;
  version: string;
  now?: () => number;
}) {
  const { settings, cookieStores, auth, data, windows, workbench, owner, serverOrigin, now = () => performance.now() } = options;
  let signInState = { error: null as string | null, notice: null as string | null, focusServer: false };
  /** The user is signed in and has the workbench open. Only then does an expired session lead to the sign-in window. */
  let inside = false;
  /** Until this time, an expired session is ignored, since the user has pressed "Cancel". 0 before the first "Cancel". */
  let expiryWaitsUntil = 0;

  const signInViewState = (): SignInViewState => ({
    serverOrigin: serverOrigin(),
    defaultServerOrigin: options.defaultServer,
    pending: auth.isPending(),
    ...signInState,
    version: options.version,
  });

  async function showSignIn(message: { error?: string; notice?: string; focusServer?: boolean } = {}): Promise<void> {
    inside = false;
    options.stopTracking();
    signInState = { error: message.error ?? null, notice: message.notice ?? null, focusServer: Boolean(message.focusServer) };
    const window = await windows.openSignInWindow();
    void window.push('signin:state', signInViewState());
    await Promise.all([windows.closeMainWindow(), workbench.closeWorkbench()]);
  }

  async function enterAnew(origin: string): Promise<void> {
    options.onSignedIn();
    owner.signedInAnew();
    if (settings.get('signedIn') !== true) settings.set({ signedIn: true });
    await openWorkbenchFor(origin);
  }

  async function openWorkbenchFor(origin: string): Promise<void> {
    inside = true;
    expiryWaitsUntil = 0;
    await workbench.openWorkbench(origin, handleSessionExpired);
    if (!inside) return; // the page's first request may have found that the session has ended
    auth.cancel(); // meanwhile the user may have begun another attempt
    await Promise.all([windows.closeSignInWindow(), windows.closeMainWindow()]);
  }

  async function showMain(how: { grant?: SignInGrant; embeddedLogin?: boolean } = {}): Promise<void> {
    const origin = how.grant?.serverOrigin ?? serverOrigin();
    if (how.embeddedLogin) {
      const onSignedIn = () => {
        if (!inside) void enterAnew(origin); // also called for every further page
      };
      await windows.openMainWindow({
        serverOrigin: origin,
        embeddedLogin: true,
        onSessionExpired: handleSessionExpired,
        onSignedIn,
      });
      return windows.closeSignInWindow();
    }
    if (how.grant) {
      const isAccepted = await options.exchangeCode(how.grant);
      if (inside || origin !== serverOrigin()) return; // another attempt was faster, or this one is for another server
      if (isAccepted) return enterAnew(origin);
      if (windows.getMainWindow()) return; // the user has opened the server's login page, which `showSignIn` would close
      return showSignIn({ error: 'Sign-in did not complete. Please try again.' });
    }
    await openWorkbenchFor(origin);
  }

  async function handleSessionExpired(): Promise<void> {
    if (!inside || options.isAsking() || now() < expiryWaitsUntil) return; // several requests may report the same expired session
    const window = workbench.getWorkbench();
    if (window && !(await options.maySignInAgain(window))) {
      expiryWaitsUntil = now() + (expiryWaitsUntil === 0 ? ASK_SOON_MS : ASK_AGAIN_MS);
      return;
    }
    if (!inside) return; // the user has signed out meanwhile
    settings.set({ signedIn: false });
    void showSignIn({ notice: 'Your session ended. Please sign in again.' });
  }

  async function signOut({ focusServer = false } = {}): Promise<void> {
    if (!(await options.maySignOut())) return;
    inside = false; // from now on, requests must not report an expired session
    const cookieStore = cookieStores.get(SESSION_PARTITION);
    // The time limit is short, since nothing changes for the user until the server answers.
    await cookieStore
      .fetch(serverOrigin() + LOGOUT_PATH, { redirect: 'manual', signal: AbortSignal.timeout(3000) })
      .catch(e => console.warn('[signout] server logout failed', e));
    await cookieStore.clear().catch(e => console.warn('[signout] the cleared cookie store could not be saved', e));
    options.stopTracking();
    await owner.forgetAll();
    auth.cancel();
    settings.set({ signedIn: false });
    await showSignIn({ notice: 'You have been signed out.', focusServer });
  }

  async function focusAny(): Promise<void> {
    const open = workbench.getWorkbench();
    if (open) await open.focus();
    else await windows.focusExisting();
  }

  async function handleDeepLink(link: string): Promise<void> {
    // Any web page can open such a link, and so can an old browser tab. It must not end running work or a login.
    const isUnasked = inside || windows.getMainWindow() !== null;
    const result = isUnasked ? undefined : auth.consumeCallback(link);
    if (result?.ok) {
      settings.set({ serverUrl: result.serverOrigin });
      await showMain({ grant: result });
    } else if (result) {
      await showSignIn({ error: result.error });
    }
    await focusAny();
  }

  /** Deletes the cookies and the v4 connection, which belong to the previous server and user. */
  async function leaveServer(origin: string): Promise<boolean> {
    if (origin === serverOrigin()) return false;
    await cookieStores.get(SESSION_PARTITION).clear();
    await data.signOutLive();
    return true;
  }
  const typedServer = (server: string) => normalizeServerUrl(server || options.defaultServer);

  return {
    showSignIn,
    showMain,
    handleSessionExpired,
    signOut,
    handleDeepLink,
    focusAny,
    /** The handlers for the sign-in page. */
    requests: {
      'signin:get-state': signInViewState,
      async 'signin:start'(server: string) {
        const origin = typedServer(server);
        if (await leaveServer(origin)) settings.set({ serverUrl: origin, signedIn: false });
        signInState = { ...signInState, error: null, notice: null };
        await auth.beginSignIn(origin);
        return signInViewState();
      },
      'signin:cancel'() {
        auth.cancel();
        return signInViewState();
      },
      async 'signin:embedded'(server: string) {
        const origin = typedServer(server);
        await leaveServer(origin);
        settings.set({ serverUrl: origin, signedIn: false });
        auth.cancel();
        void showMain({ embeddedLogin: true });
      },
    },
  };
}
