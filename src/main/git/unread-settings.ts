import type { RepositoryFacts } from '../../contract/taskgit.js';
import { originBranches } from './branches.js';
import { originRef } from './refs.js';
import { gitOutput, splitAtZeros } from './run.js';

/** By these, a repository has agent tools run commands as soon as they start. Who trusts it in a tool trusts all its branches. */
const AGENT_SETTINGS = /(^|\/)(\.claude|\.codex|\.cursor|\.gemini|\.opencode|\.qwen|\.mcp\.json|opencode\.jsonc?)(\/|$)/i;
const NAMED_MAX = 3;

/** Names, in a sentence for the user, the settings of agent tools that `ref` changes against origin's default branch. Null without any. */
export async function unreadSettings({ root, remoteUrl, defaultBranch }: RepositoryFacts, ref = 'HEAD'): Promise<string | null> {
  if (!remoteUrl || (await originBranches(root)).length === 0) return null;
  const base = originRef(defaultBranch);
  const pathsIn = (range: string) => gitOutput(root, ['diff', '--name-only', '--no-renames', '-z', range, '--']);
  // A shallow clone may lack the commit at which the branch began. Then what the base has gained since is named, too.
  const changed = splitAtZeros(await pathsIn(`${base}...${ref}`).catch(() => pathsIn(`${base}..${ref}`)));
  const settings = changed.filter(path => AGENT_SETTINGS.test(path));
  if (settings.length === 0) return null;
  const more = settings.length > NAMED_MAX ? ` and ${settings.length - NAMED_MAX} more` : '';
  const named = settings.slice(0, NAMED_MAX).join(', ') + more;
  const branch = ref === 'HEAD' ? "The task's branch" : "Origin's copy of the task's branch"; // the local one may lack them
  return `${branch} changes ${named}. That can run commands on this computer as soon as an agent starts, so read it first.`;
}
