// The cookie stores of the two servers, with the app's user agent and the lifetime of a sign-in.
import type { AppWindow, Cookie, CookieStore, CookieStores } from '../../platform/platform.js';

/** The cookie stores of the two servers. */
export const SESSION_PARTITION = 'persist:quorvel';
export const LIVE_SESSION_PARTITION = 'persist:quorvel-v4';

export const USER_AGENT_TOKEN = 'QuorvelDesktop';

const PERSISTED_SESSION_TTL_S = 30 * 24 * 3600;

/**
 * Adds an expiry to a session cookie. The servers send it without one, so the user would be signed out when the app ends. The
 * server still decides whether the session is valid.
 */
export async function persistSessionCookie(store: CookieStore, cookie: Cookie, serverOrigin: string): Promise<void> {
  const host = new URL(serverOrigin).hostname;
  const isOfServer = cookie.domain === host || (!cookie.hostOnly && host.endsWith(`.${cookie.domain}`));
  if (!isOfServer) return;
  const { domain, hostOnly, ...kept } = cookie;
  try {
    await store.setCookie(new URL(cookie.path || '/', serverOrigin).href, {
      ...kept,
      ...(!hostOnly && { domain }),
      expires: Math.floor(Date.now() / 1000) + PERSISTED_SESSION_TTL_S,
    });
  } catch (e) {
    console.warn('[session] could not persist cookie', cookie.name, e);
  }
}

export function configureSession(options: {
  cookieStores: CookieStores;
  version: string;
  serverOrigin: () => string;
  liveServer: string;
  /** The window that shows the progress of a download. */
  progressWindow: () => AppWindow | null;
}): void {
  const persist = (store: CookieStore, server: () => string) =>
    store.onCookieChanged((cookie, removed) => {
      if (!removed && cookie.expires === undefined) void persistSessionCookie(store, cookie, server());
    });
  const desktop = options.cookieStores.get(SESSION_PARTITION);
  desktop.userAgentSuffix = `${USER_AGENT_TOKEN}/${options.version}`;
  persist(desktop, options.serverOrigin);
  persist(options.cookieStores.get(LIVE_SESSION_PARTITION), () => options.liveServer);

  desktop.onDownload(({ state, received, total }) => {
    const window = options.progressWindow();
    if (state !== 'running') window?.setProgress(null);
    else if (total > 0) window?.setProgress(received / total);
  });
}
