// Whether the GitHub CLI is there and signed in. The sign-in is the CLI's own: the app never sees its token.
import { tmpdir } from 'node:os';
import type { GhCliState } from '../../contract/taskgit.js';
import { remembered } from '../../system/remembered.js';
import { NETWORK_TIMEOUT_MS, run, runRaw } from './run.js';

/** `gh auth status` reaches the network. */
const GH_AUTH_CACHE_MS = 60_000;

/** How the CLI says that nobody has signed in to github.com. */
const NO_SIGN_IN = /not logged in|not found among authenticated/;

async function askGh(): Promise<GhCliState> {
  const folder = tmpdir(); // the app's own working folder may be gone
  const version = await runRaw('gh', folder, ['--version']);
  const isThere = version.ok || version.stopped === 'time'; // a busy computer may take long to start it
  if (!isThere) return { installed: false, authenticated: false, account: null };
  const { ok, stdout, stderr } = await run('gh', folder, ['auth', 'status', '--hostname', 'github.com'], NETWORK_TIMEOUT_MS);
  const printed = `${stdout}\n${stderr}`;
  // Some versions exit with 0 although the token is invalid, and older ones write "as" for "account".
  if (ok && printed.includes('Logged in to')) {
    const account = /Logged in to \S+ (?:account|as)\s+([\w-]+)/.exec(printed)?.[1] ?? null;
    return { installed: true, authenticated: true, account };
  }
  return { installed: true, authenticated: false, account: null, ...(!NO_SIGN_IN.test(printed) && { unconfirmed: true }) };
}

export const ghState = remembered(GH_AUTH_CACHE_MS, askGh);
