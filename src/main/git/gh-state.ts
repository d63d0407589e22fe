// Whether the GitHub CLI is there and signed in. The sign-in is the CLI's own: the app never sees its token.
import { tmpdir } from 'node:os';
import type { GhCliState } from '../../contract/taskgit.js';
import { NETWORK_TIMEOUT_MS, run } from './run.js';

/** `gh auth status` reaches the network. */
const GH_AUTH_CACHE_MS = 60_000;

let cached: { at: number; state: Promise<GhCliState> } | undefined;

async function askGh(): Promise<GhCliState> {
  const folder = tmpdir(); // the app's own working folder may be gone
  if (!(await run('gh', folder, ['--version'])).ok) return { installed: false, authenticated: false, account: null };
  const { ok, stdout, stderr } = await run('gh', folder, ['auth', 'status', '--hostname', 'github.com'], NETWORK_TIMEOUT_MS);
  // Some versions exit with 0 although the token is invalid, and older ones write "as" for "account".
  const account = /Logged in to \S+ (?:account|as)\s+([\w-]+)/.exec(`${stdout}\n${stderr}`)?.[1] ?? null;
  return { installed: true, authenticated: ok && `${stdout}${stderr}`.includes('Logged in to'), account };
}

export function ghState(): Promise<GhCliState> {
  if (!cached || Math.abs(Date.now() - cached.at) >= GH_AUTH_CACHE_MS) cached = { at: Date.now(), state: askGh() };
  return cached.state;
}
