// What speaks against an agent that starts before its user has looked at the branch, or by itself, with nobody there to answer.
import { agentName } from '../../contract/agent-tools.js';
import { originRef } from '../git/refs.js';
import { repository } from '../git/repository.js';
import { gitOutput, splitAtZeros } from '../git/run.js';
import { taskAgentRules, type TaskRules } from './brief.js';
import { folderToTrust, type Machine } from './trusted-folders.js';

/** By these, a repository has agent tools run commands as soon as they start. Who trusts it in a tool trusts all its branches. */
const AGENT_SETTINGS = /(^|\/)(\.claude|\.codex|\.cursor|\.gemini|\.opencode|\.qwen|\.mcp\.json|opencode\.jsonc?)(\/|$)/i;
const NAMED_MAX = 3;

/** Names the settings of agent tools that the folder's branch changes against origin's default branch. Null without any. */
async function newSettings(folder: string): Promise<string | null> {
  const repo = await repository(folder);
  if (!repo?.remoteUrl) return null;
  const range = `${originRef(repo.defaultBranch)}...HEAD`;
  const changed = splitAtZeros(await gitOutput(repo.root, ['diff', '--name-only', '--no-renames', '-z', range, '--']));
  const settings = changed.filter(path => AGENT_SETTINGS.test(path));
  if (settings.length === 0) return null;
  const more = settings.length > NAMED_MAX ? ` and ${settings.length - NAMED_MAX} more` : '';
  return settings.slice(0, NAMED_MAX).join(', ') + more;
}

/** Without its rules, an agent may do what they forbid, such as push to the main branch. */
export const rulesProblem = ({ refusal }: TaskRules): string | null =>
  refusal ? `No agent starts by itself without the repository's rules: ${refusal}.` : null;

async function trustProblem(toolId: string, folder: string, machine: Machine): Promise<string | null> {
  const place = await folderToTrust(toolId, folder, machine);
  return place && `${agentName(toolId)} has yet to ask you whether it can trust ${place}. Start it there yourself once.`;
}

/** In a sentence for the user. Null when nothing does. */
export async function whyAskFirst(folder: string, unaskedTool: string | undefined, machine: Machine): Promise<string | null> {
  const settings = await newSettings(folder);
  if (settings)
    return `The task's branch changes ${settings}. That can run commands on this computer as soon as an agent starts, so read it first.`;
  if (!unaskedTool) return null;
  return rulesProblem(await taskAgentRules(folder)) ?? trustProblem(unaskedTool, folder, machine);
}
