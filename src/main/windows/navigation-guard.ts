// Keeps pages of a server on that server, wherever the app shows them.
import type { ViewSetup } from '../../platform/platform.js';
import { isLoginUrl, isServerUrl, tryParse } from '../servers/urls.js';

/** For a server's origin, the further origins that its login pages hand over to. */
export const EMBEDDED_LOGIN_ORIGINS: Record<string, string[]> = {};

/** Shared by a page and all pop-ups that come from it. */
export interface GuardContext {
  serverOrigin: string;
  /** The user is signing in on the server's own pages; false from the first page that is no login page. */
  embeddedLogin: boolean;
  onSessionExpired(): void;
  /** Called at each page of the server that is no login page. */
  onSignedIn(): void;
}

/** The page of ours that frames what a server's page opens in a window of its own. */
const POPUP_PAGE = '/server.html';
const ALLOWED_PERMISSIONS = ['notifications', 'clipboard-sanitized-write', 'fullscreen', 'media'];

const isEmbeddedLoginUrl = (url: string, serverOrigin: string) =>
  (EMBEDDED_LOGIN_ORIGINS[serverOrigin] ?? []).includes(tryParse(url)?.origin ?? '');

export function guardNavigation(
  context: GuardContext,
  openExternalSafely: (url: string) => void,
): Pick<ViewSetup, 'guard' | 'attached'> {
  const isPage = (url: string) => isServerUrl(url, context.serverOrigin) && !isLoginUrl(url, context.serverOrigin);
  return {
    guard: {
      navigate(url, _, view) {
        if (isLoginUrl(url, context.serverOrigin)) {
          if (!context.embeddedLogin) context.onSessionExpired();
          return context.embeddedLogin;
        }
        if (isPage(url) || (context.embeddedLogin && isEmbeddedLoginUrl(url, context.serverOrigin))) return true;
        if (view.mayOpen()) openExternalSafely(url);
        return false;
      },
      open(url) {
        if (isPage(url)) return POPUP_PAGE;
        if (url !== 'about:blank') openExternalSafely(url); // an empty pop-up could be steered by nobody
        return null;
      },
      permission: (name, origin) => ALLOWED_PERMISSIONS.includes(name) && origin === context.serverOrigin,
    },
    attached: view =>
      void view.onNavigated((url, inPage) => {
        if (inPage || !isPage(url)) return;
        context.embeddedLogin = false;
        context.onSignedIn();
      }),
  };
}
