// Whether the GitHub CLI is installed and signed in. The CLI does the sign-in itself: the app never sees its token.
import { tmpdir } from 'node:os';
import type { GhCliState } from '../../contract/taskgit.js';
import { remembered } from '../../system/remembered.js';
import { NETWORK_TIMEOUT_MS, run, runRaw } from './run.js';

/** Kept for a while, since `gh auth status` uses the network. */
const GH_AUTH_CACHE_MS = 60_000;

/** The CLI's messages when the user is not signed in to github.com. */
const NO_SIGN_IN = /not logged in|not found among authenticated/;

async function askGh(): Promise<GhCliState> {
  const folder = tmpdir(); // the app's own working folder may no longer exist
  const version = await runRaw('gh', folder, ['--version']);
  const isThere = version.ok || version.stopped === 'time'; // on a busy computer, it may take long to start
  if (!isThere) return { installed: false, authenticated: false, account: null };
  const { ok, stdout, stderr } = await run('gh', folder, ['auth', 'status', '--hostname', 'github.com'], NETWORK_TIMEOUT_MS);
  const printed = `${stdout}\n${stderr}`;
  // Some versions exit with 0 even if the token is invalid, and older ones write "as" instead of "account".
  if (ok && printed.includes('Logged in to')) {
    const account = /Logged in to \S+ (?:account|as)\s+([\w-]+)/.exec(printed)?.[1] ?? null;
    return { installed: true, authenticated: true, account };
  }
  return { installed: true, authenticated: false, account: null, ...(!NO_SIGN_IN.test(printed) && { unconfirmed: true }) };
}

export const ghState = remembered(GH_AUTH_CACHE_MS, askGh);
