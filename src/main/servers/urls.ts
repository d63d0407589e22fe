/** The hosted server, and v4 production. The environment variables with these names replace them. */
export const DEFAULT_SERVER_URL = 'https://cloud.quorvel.example';
export const LIVE_SERVER_URL = 'https://v4.quorvel.example';

/** In lower case, without a slash at the end. The first is the page where users sign in. */
export const LOGIN_PATHS = ['/login'];
export const LOGOUT_PATH = '/logout';

const SAFE_EXTERNAL_PROTOCOLS = ['https:', 'http:', 'mailto:'];
const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

export function tryParse(value: string): URL | undefined {
  return URL.canParse(value) ? new URL(value) : undefined;
}

/** Returns the origin of a server's address that the user has typed. Fails with a sentence for the user. */
export function normalizeServerUrl(input: string | undefined): string {
  const typed = (input ?? '').trim();
  const url = tryParse(/^[a-z][a-z0-9+.-]*:\/\//i.test(typed) ? typed : `https://${typed}`);
  if (!url?.hostname) throw new Error('Enter a valid server address.');
  const allowed = url.protocol === 'https:' || (url.protocol === 'http:' && LOOPBACK_HOSTS.includes(url.hostname));
  if (!allowed) throw new Error('The server must use https.');
  return url.origin;
}

export const isServerUrl = (value: string, serverOrigin: string) => tryParse(value)?.origin === serverOrigin;

/** Whether the path of an address is that of a login page. The host does not matter, since some servers use another one for logins. */
export function hasLoginPath(value: string, base?: string): boolean {
  if (!URL.canParse(value, base)) return false;
  return LOGIN_PATHS.includes(new URL(value, base).pathname.replace(/\/+$/, '').toLowerCase());
}

export const isLoginUrl = (value: string, serverOrigin: string) => isServerUrl(value, serverOrigin) && hasLoginPath(value);

/** Only these addresses are opened in the system's browser. */
export const isSafeExternalUrl = (value: string) => SAFE_EXTERNAL_PROTOCOLS.includes(tryParse(value)?.protocol ?? '');
