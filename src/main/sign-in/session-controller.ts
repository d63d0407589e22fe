// Moves the user between the sign-in window, the server's login pages and the workbench, and ends sessions.
// The next window always opens before the last one closes, or the app would quit.
import type { SignInViewState } from '../../contract/signin.js';
import type { AppWindow, Sessions } from '../../platform/platform.js';
import type { SignInGrant } from '../servers/api-bridge.js';
import type { Auth } from './auth.js';
import { SESSION_PARTITION } from '../servers/cookie-stores.js';
import type { ConnectionOwner } from '../servers/connection-owner.js';
import type { DataSource } from '../servers/data-source.js';
import type { Settings } from '../settings.js';
import { LOGOUT_PATH, normalizeServerUrl } from '../servers/urls.js';
import type { AppWindows } from '../windows/windows.js';
import type { Workbench } from '../windows/workbench.js';

/** After the first "Cancel", which may have been a key that the user had pressed for a text, as the question came up. */
const ASK_SOON_MS = 60_000;
/** After each further one: the user has something to finish before a new sign-in. */
const ASK_AGAIN_MS = 10 * 60_000;

export function createSessionController(options: {
  settings: Settings;
  sessions: Sessions;
  auth: Auth;
  exchangeCode: (grant: SignInGrant) => Promise<boolean>;
  data: DataSource;
  windows: AppWindows;
  workbench: Workbench;
  /** Agent tracking runs only while somebody is signed in. */
  stopTracking: () => void;
  owner: ConnectionOwner;
  /** Somebody has signed in, perhaps another person than before. */
  onSignedIn: () => void;
  /** Asked when the user signs out, which closes all tabs. */
  maySignOut: () => Promise<boolean>;
  /** Asked when the server has ended the session, which can happen at any hour and in the middle of long work. */
  maySignInAgain: (window: AppWindow) => Promise<boolean>;
  /** Whether that question, or one before a quit, is open. */
  isAsking: () => boolean;
  defaultServer: string;
  serverOrigin: () => string;
  version: string;
  now?: () => number;
}) {
  const { settings, sessions, auth, data, windows, workbench, owner, serverOrigin, now = Date.now } = options;
  let signInState = { error: null as string | null, notice: null as string | null, focusServer: false };
  /** Somebody is signed in and has the workbench open. Only then does an expired sign-in lead back to the sign-in window. */
  let inside = false;
  /** Until then an expired sign-in is left alone, because the user has said that it can wait. Zero before the first "Cancel". */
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
    if (!inside) return; // the page's first call may have found the session gone already
    auth.cancel(); // whoever saw nothing happen may have begun another attempt meanwhile
    await Promise.all([windows.closeSignInWindow(), windows.closeMainWindow()]);
  }

  async function showMain(how: { grant?: SignInGrant; embeddedLogin?: boolean } = {}): Promise<void> {
    const origin = how.grant?.serverOrigin ?? serverOrigin();
    if (how.embeddedLogin) {
      const onSignedIn = () => {
        if (!inside) void enterAnew(origin); // it is told of every further page too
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
      if (inside || origin !== serverOrigin()) return; // a later attempt was faster, or is for another server
      if (isAccepted) return enterAnew(origin);
      if (windows.getMainWindow()) return; // the user has gone on to the server's login page, which would close
      return showSignIn({ error: 'Sign-in did not complete. Please try again.' });
    }
    await openWorkbenchFor(origin);
  }

  async function handleSessionExpired(): Promise<void> {
    if (!inside || options.isAsking() || now() < expiryWaitsUntil) return; // several calls may report the same expiry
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
    inside = false; // polls that meet the login page from now on must not report an expired session
    const session = sessions.get(SESSION_PARTITION);
    // The timeout is short, because the user sees nothing happen until the server answers.
    await session
      .fetch(serverOrigin() + LOGOUT_PATH, { redirect: 'manual', signal: AbortSignal.timeout(3000) })
      .catch(e => console.warn('[signout] server logout failed', e));
    await session.clear().catch(e => console.warn('[signout] the cleared cookie store could not be saved', e));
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
    // Any web page can open such a link, and an old browser tab does: it must end neither running work nor a login under way.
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

  /** Cookies and the v4 connection belong to the server and the person before. */
  async function leaveServer(origin: string): Promise<boolean> {
    if (origin === serverOrigin()) return false;
    await sessions.get(SESSION_PARTITION).clear();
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
    /** What the sign-in page asks for. */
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
