/** The hosted server, and v4 production. The environment variables of the same names put others in their place. */
export const DEFAULT_SERVER_URL = 'https://cloud.quorvel.example';
export const LIVE_SERVER_URL = 'https://v4.quorvel.example';

/** Login paths are in lower case, without a slash at the end. The first is the page where people sign in. */
export const LOGIN_PATHS = ['/login'];
export const LOGOUT_PATH = '/logout';

const SAFE_EXTERNAL_PROTOCOLS = ['https:', 'http:', 'mailto:'];
const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

export function tryParse(value: string): URL | undefined {
  return URL.canParse(value) ? new URL(value) : undefined;
}

/** The origin of what somebody typed as a server's address. Fails with a sentence for the user. */
export function normalizeServerUrl(input: string | undefined): string {
  const typed = (input ?? '').trim();
  const url = tryParse(/^[a-z][a-z0-9+.-]*:\/\//i.test(typed) ? typed : `https://${typed}`);
  if (!url?.hostname) throw new Error('Enter a valid server address.');
  const allowed = url.protocol === 'https:' || (url.protocol === 'http:' && LOOPBACK_HOSTS.includes(url.hostname));
  if (!allowed) throw new Error('The server must use https.');
  return url.origin;
}

export const isServerUrl = (value: string, serverOrigin: string) => tryParse(value)?.origin === serverOrigin;

/** Whether an address is a login page by its path alone: servers also hand login over to another host. */
export function hasLoginPath(value: string, base?: string): boolean {
  if (!URL.canParse(value, base)) return false;
  return LOGIN_PATHS.includes(new URL(value, base).pathname.replace(/\/+$/, '').toLowerCase());
}

export const isLoginUrl = (value: string, serverOrigin: string) => isServerUrl(value, serverOrigin) && hasLoginPath(value);

/** Only such addresses are handed to the system browser. */
export const isSafeExternalUrl = (value: string) => SAFE_EXTERNAL_PROTOCOLS.includes(tryParse(value)?.protocol ?? '');
