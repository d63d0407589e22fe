/** The scheme of the links that lead back into the app. */
export const PROTOCOL = 'quorvel';

/** The hosted server, and v4 production. The environment variables of the same names put others in their place. */
export const DEFAULT_SERVER_URL = 'https://cloud.quorvel.example';
export const LIVE_SERVER_URL = 'https://v4.quorvel.example';

/** The cookie stores of the two servers. */
export const SESSION_PARTITION = 'persist:quorvel';
export const LIVE_SESSION_PARTITION = 'persist:quorvel-v4';

export const HELP_URL = 'https://help.quorvel.example';

export const USER_AGENT_TOKEN = 'QuorvelDesktop';

/** Lower-case, without a slash at the end. The first is the page where people sign in. */
export const LOGIN_PATHS = ['/login'];
export const LOGOUT_PATH = '/logout';
export const AUTH_START_PATH = '/desktop-auth/start';
export const AUTH_CALLBACK_HOST = 'auth';
export const AUTH_CALLBACK_PATH = '/callback';
export const AUTH_PENDING_TTL_MS = 10 * 60_000;
export const AUTH_RANDOM_BYTES = 48;

/** For a server's origin, the further origins that its login pages hand over to. */
export const EMBEDDED_LOGIN_ORIGINS: Record<string, string[]> = {};

export const MAIN_WINDOW_DEFAULT = { bounds: { width: 1360, height: 860 }, minSize: { width: 760, height: 480 } };
export const SIGNIN_WINDOW_SIZE = { width: 440, height: 620 };
export const SIGNIN_WINDOW_MIN_SIZE = { width: 380, height: 600 };
