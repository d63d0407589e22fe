/*
 * Builds the one-paragraph prompt for a start without a profile: the task's identity and the data
 * rule first, then its description, then how to report through the MCP tools.
 */
import { sourceRule } from '#contract/data.js';
import { promptData, PROMPT_DATA_RULE } from '#contract/prompt-data.js';
import type { TaskDetail } from '../../api/task-detail.js';
import type { NewTask } from '../../api/tasks.js';
import { quotedWords } from './agent-brief.js';

const START_PROMPT_DESCRIPTION_MAX = 1500;

/**
 * Without an agent name, the sentence ends at create_handoff and names no agent to pass.
 */
const toolInstructions = (taskId: number, agentName: string | undefined): string =>
  `Use the quorvel MCP tools: get_task with task id ${taskId} for full context, add_task_comment to post progress and a ` +
  `summary when done, and update_task with status to move the task. Read the task's handoffs first (list_task_handoffs), ` +
  `and when your part is done, hand it on with create_handoff${agentName ? `, passing agent ${promptData(agentName)}` : ''}.`;

/** The prompt with which an agent without a profile starts on a task. */
export function taskStartPrompt(
  { id, case_no, title, uniq_id, source, message }: NewTask & Partial<Pick<TaskDetail, 'message'>>,
  agentName?: string,
): string {
  const opening = `Work on Quorvel task #${case_no} ${promptData(title)} (task ${uniq_id}). This task is ${sourceRule(source)} ${PROMPT_DATA_RULE}`;
  const description = quotedWords(message, START_PROMPT_DESCRIPTION_MAX);
  // An empty description drops out here, so the join leaves no double space between the opening
  // and the instructions.
  return [opening, description, toolInstructions(id, agentName)].filter(Boolean).join(' ');
}
