import { shortText } from './agent-brief.js';
import type { TaskLaunchRef } from './task-launch-ref.js';

const START_PROMPT_DESCRIPTION_MAX = 1500;

type PromptedTask = Pick<TaskLaunchRef, 'title' | 'uniqId'> & Partial<TaskLaunchRef>;

const toolInstructions = (taskId: number, agentName: string | undefined): string =>
  `Use the quorvel MCP tools: get_task with task id ${taskId} for full context, add_task_comment to post progress and a ` +
  `summary when done, and update_task with status to move the task. Read the task's handoffs first (list_task_handoffs), ` +
  `and when your part is done, hand it on with create_handoff${agentName ? `, passing agent "${agentName}"` : ''}.`;

/** The one paragraph with which an agent without a profile starts on a task. */
export function taskStartPrompt({ taskId, caseNo, title, uniqId, description = '' }: PromptedTask, agentName?: string): string {
  const opening = `Work on Quorvel task #${caseNo ?? ''} ${title} (task ${uniqId}).`;
  return [opening, shortText(description, START_PROMPT_DESCRIPTION_MAX), taskId && toolInstructions(taskId, agentName)]
    .filter(Boolean)
    .join(' ');
}
