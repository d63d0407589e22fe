// Signs in through the system's browser, with a one-time code that only this attempt can redeem.
import { createHash, randomBytes } from 'node:crypto';
import type { SignInGrant } from '../servers/api-bridge.js';
import { tryParse } from '../servers/urls.js';

/** The scheme of links to the app. */
export const PROTOCOL = 'quorvel';

const AUTH_START_PATH = '/desktop-auth/start';
const AUTH_CALLBACK_HOST = 'auth';
const AUTH_CALLBACK_PATH = '/callback';
export const AUTH_PENDING_TTL_MS = 10 * 60_000;
const AUTH_RANDOM_BYTES = 48;

interface Attempt {
  state: string;
  verifier: string;
  serverOrigin: string;
  createdAt: number;
}

/** Returns the first argument that is a link to the app. */
export const findDeepLink = (argv: string[]) => argv.find(a => a.toLowerCase().startsWith(`${PROTOCOL}://`));

export type Auth = ReturnType<typeof createAuth>;

export function createAuth(openExternal: (url: string) => Promise<boolean>, now = Date.now) {
  let attempt: Attempt | null = null;
  const randomToken = () => randomBytes(AUTH_RANDOM_BYTES).toString('base64url');
  const alive = (a: Attempt | null) => a !== null && now() - a.createdAt <= AUTH_PENDING_TTL_MS;

  return {
    /** Resolves once the browser was asked to open the server's page. */
    async beginSignIn(serverOrigin: string): Promise<void> {
      const { state, verifier } = (attempt = {
        state: randomToken(),
        verifier: randomToken(),
        serverOrigin,
        createdAt: now(),
      });
      const start = new URL(AUTH_START_PATH, serverOrigin);
      start.searchParams.set('state', state);
      start.searchParams.set('code_challenge', createHash('sha256').update(verifier).digest('base64url'));
      start.searchParams.set('code_challenge_method', 'S256');
      start.searchParams.set('redirect_uri', `${PROTOCOL}://${AUTH_CALLBACK_HOST}${AUTH_CALLBACK_PATH}`);
      if (await openExternal(start.href)) return;
      attempt = null;
      throw new Error('Your browser could not be opened.');
    },

    isPending: () => alive(attempt),
    cancel: () => void (attempt = null),

    /** Undefined if the link is not a sign-in callback. Every callback ends the attempt, since a code can be redeemed only once. */
    consumeCallback(link: string): SignInGrant | { ok: false; error: string } | undefined {
      const url = tryParse(link);
      if (url?.protocol !== `${PROTOCOL}:` || url.host !== AUTH_CALLBACK_HOST) return undefined;
      if (url.pathname.replace(/\/+$/, '') !== AUTH_CALLBACK_PATH) return undefined;
      const tried = attempt;
      attempt = null;
      const answer = url.searchParams;
      const code = answer.get('code');
      const refused = (error: string) => ({ ok: false as const, error });
      if (!tried || !alive(tried)) return refused('This sign-in link has expired. Please sign in again.');
      if (answer.get('state') !== tried.state)
        return refused('This sign-in link does not match the current sign-in. Please try again.');
      if (answer.get('error')) return refused(answer.get('error_description') || 'Sign-in was cancelled.');
      if (!code) return refused('The server did not return a sign-in code.');
      return { ok: true, code, verifier: tried.verifier, serverOrigin: tried.serverOrigin };
    },
  };
}
