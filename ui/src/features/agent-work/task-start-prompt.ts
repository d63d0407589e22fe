import type { TaskLaunchRef } from './launch-task-agent.js';

const START_PROMPT_DESCRIPTION_MAX = 1500;

type PromptedTask = Pick<TaskLaunchRef, 'title' | 'uniqId'> & Partial<TaskLaunchRef>;

function shortDescription(html: string): string {
  const text = html
    .replace(/<[^>]*>/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();
  return text.length > START_PROMPT_DESCRIPTION_MAX ? `${text.slice(0, START_PROMPT_DESCRIPTION_MAX)}...` : text;
}

const toolInstructions = (taskId: number, agentName: string | undefined): string =>
  `Use the quorvel MCP tools: get_task with task id ${taskId} for full context, add_task_comment to post progress and a ` +
  `summary when done, and update_task with status to move the task. Read the task's handoffs first (list_task_handoffs), ` +
  `and when your part is done, hand it on with create_handoff${agentName ? `, passing agent "${agentName}"` : ''}.`;

/** The one paragraph with which an agent without a profile starts on a task. */
export function taskStartPrompt({ taskId, caseNo, title, uniqId, description = '' }: PromptedTask, agentName?: string): string {
  const opening = `Work on Quorvel task #${caseNo ?? ''} ${title} (task ${uniqId}).`;
  return [opening, shortDescription(description), taskId && toolInstructions(taskId, agentName)].filter(Boolean).join(' ');
}
