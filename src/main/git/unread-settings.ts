import type { RepositoryFacts } from '../../contract/taskgit.js';
import { originBranches } from './branches.js';
import { originRef } from './refs.js';
import { gitOutput, splitAtZeros } from './run.js';

/** With these files, a repository can make agent tools run commands as they start. Trust in a repository covers all its branches. */
const AGENT_SETTINGS = /(^|\/)(\.claude|\.codex|\.cursor|\.gemini|\.opencode|\.qwen|\.mcp\.json|opencode\.jsonc?)(\/|$)/i;
const NAMED_MAX = 3;

/** A sentence for the user with the agent settings that `ref` changes against origin's default branch; null if there are none. */
export async function unreadSettings({ root, remoteUrl, defaultBranch }: RepositoryFacts, ref = 'HEAD'): Promise<string | null> {
  if (!remoteUrl || (await originBranches(root)).length === 0) return null;
  const base = originRef(defaultBranch);
  const pathsIn = (range: string) => gitOutput(root, ['diff', '--name-only', '--no-renames', '-z', range, '--']);
  // A shallow clone may not have the commit at which the branch began. Then newer changes of the base are listed as well.
  const changed = splitAtZeros(await pathsIn(`${base}...${ref}`).catch(() => pathsIn(`${base}..${ref}`)));
  const settings = changed.filter(path => AGENT_SETTINGS.test(path));
  if (settings.length === 0) return null;
  const more = settings.length > NAMED_MAX ? ` and ${settings.length - NAMED_MAX} more` : '';
  const named = settings.slice(0, NAMED_MAX).join(', ') + more;
  const branch = ref === 'HEAD' ? "The task's branch" : "Origin's copy of the task's branch"; // the local branch may not have them
  return `${branch} changes ${named}. That can run commands on this computer as soon as an agent starts, so read it first.`;
}
