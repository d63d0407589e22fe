import { AUTH_EXCHANGE_PATH } from '../contract/signin.js';

/** The address to load once the server is back: the page that failed, or the start page where that would be wrong or unsafe. */
export function retryTarget(failed: string, serverOrigin: string): string {
  const url = URL.canParse(failed) ? new URL(failed) : null;
  return url?.origin === serverOrigin && url.pathname !== AUTH_EXCHANGE_PATH ? failed : `${serverOrigin}/`;
}
