// Keeps the pages of a server from leaving that server.
import type { ViewSetup } from '../../platform/platform.js';
import { isLoginUrl, isServerUrl, tryParse } from '../servers/urls.js';

/** The other origins that the login pages of a server use, by the server's origin. */
export const EMBEDDED_LOGIN_ORIGINS: Record<string, string[]> = {};

/** Shared by a page and all pop-ups that it leads to. */
export interface GuardContext {
  serverOrigin: string;
  /** The user is signing in on the server's own pages. False from the first page that is not a login page. */
  embeddedLogin: boolean;
  onSessionExpired(): void;
  /** Called for each page of the server that is not a login page. */
  onSignedIn(): void;
}

/** Our page that frames the pop-ups of a server's page. */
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
        if (url !== 'about:blank') openExternalSafely(url); // nothing could control an empty pop-up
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
