// The GitHub CLI. The user signs it in, and the app never sees its token.
import { tmpdir } from 'node:os';
import type { GhCliState, RepositoryFacts } from '../../../contract/taskgit.js';
import { remembered } from '../../../system/remembered.js';
import { NETWORK_TIMEOUT_MS, lastLines, run, runRaw } from '../run.js';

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

/** Whether the CLI is installed and signed in. */
export const ghState = remembered(GH_AUTH_CACHE_MS, askGh);

/** Tells the CLI which repository is meant. It might otherwise use another remote, or a company's own GitHub. */
export const repoFlag = ({ github }: RepositoryFacts): string[] =>
  github ? ['-R', `github.com/${github.owner}/${github.repo}`] : [];

/** After the reason for a refused merge, gh suggests options that would bypass it. */
const GH_ADVICE = /^To .* add the `--\w+` flag\.$/gm;

/** Fails with the CLI's last two error lines that are not just advice. */
export async function gh(folder: string, args: readonly string[]): Promise<string> {
  const { ok, stdout, stderr } = await run('gh', folder, args, NETWORK_TIMEOUT_MS);
  const reason = stderr.replace(GH_ADVICE, '').replace(/^X /, ''); // gh's sign for a failure
  if (!ok) throw new Error(lastLines(reason, 2) || 'gh failed');
  return stdout;
}
