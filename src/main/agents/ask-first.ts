// Why the user should be asked before an agent starts, if the branch may be new to the user, or nobody may be there to answer.
import { agentName } from '../../contract/agent-tools.js';
import { changesProblem } from '../git/commit-problem.js';
import { repository } from '../git/repository.js';
import { unreadSettings } from '../git/unread-settings.js';
import { taskAgentRules, type TaskRules } from './brief.js';
import { folderToTrust, type Machine } from './trusted-folders.js';

/** Without its rules, an agent may do what they forbid, such as push to the main branch. */
export const rulesProblem = ({ refusal }: TaskRules): string | null =>
  refusal ? `No agent starts by itself without the repository's rules: ${refusal}.` : null;

async function trustProblem(toolId: string, folder: string, machine: Machine): Promise<string | null> {
  const place = await folderToTrust(toolId, folder, machine);
  return place && `${agentName(toolId)} has yet to ask you whether it can trust ${place}. Start it there yourself once.`;
}

/** Returns a sentence for the user, or null when nothing speaks against the start. */
export async function whyAskFirst(folder: string, unaskedTool: string | undefined, machine: Machine): Promise<string | null> {
  const repo = await repository(folder);
  const settings = repo && (await unreadSettings(repo));
  if (settings) return settings;
  if (!unaskedTool) return null;
  const changes = repo && (await changesProblem(folder)); // the user may be working there
  if (changes) return changes;
  return rulesProblem(await taskAgentRules(folder)) ?? trustProblem(unaskedTool, folder, machine);
}
