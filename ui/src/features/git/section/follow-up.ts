// Creates a subtask for a failing check, which can be given to an agent.
import { typedToLinkedHtml } from '#contract/html-text.js';
import { promptData, promptName } from '#contract/prompt-data.js';
import type { PullRequestCheck, PullRequestView } from '#contract/taskgit.js';
import type { AgentTool } from '#contract/tools.js';
import type { TaskDetail } from '../../../api/task-detail.js';
import { CLOSED_LEGEND, addTask, fetchTaskDetail, notifyTaskUpdated, type NewTask } from '../../../api/tasks.js';
import { startAgentWithRequest, taskStartPrompt } from '../../agent-work/index.js';

const FOLLOW_UP_TITLE_PREFIX = 'Fix failing check: ';
const MAX_TITLE_CHARS = 255;

export interface FailingCheck {
  task: TaskDetail;
  pr: PullRequestView;
  check: PullRequestCheck;
}

export const checkKey = ({ workflow, name }: PullRequestCheck): string => JSON.stringify([workflow ?? '', name]);

export const checkLabel = ({ workflow, name }: PullRequestCheck): string =>
  workflow && workflow !== name ? `${workflow} / ${name}` : name;

/** The server counts an emoji as one character. */
const followUpTitle = (check: PullRequestCheck): string =>
  Array.from(FOLLOW_UP_TITLE_PREFIX + checkLabel(check))
    .slice(0, MAX_TITLE_CHARS)
    .join('');

/** `name` has to be in quotes. */
const failureSentence = (name: string, number: number, url: string | null): string =>
  `The check ${name} fails on pull request #${number}${url ? ` (${url})` : ''}.`;

/** The subtasks that were created here and are not in the task's list yet. Without this, they would be offered again. */
const made = new Map<string, NewTask & { isListed?: boolean }>();
const madeKey = ({ task, pr, check }: FailingCheck) => `${task.source} ${task.id} ${pr.number} ${checkKey(check)}`;

type FollowUp = Pick<NewTask, 'id' | 'case_no'>;

/** A subtask by a colleague, or from before the app's last start, is found by its title. */
export function followUpFor(failing: FailingCheck): FollowUp | undefined {
  const own = made.get(madeKey(failing));
  const { subtasks } = failing.task;
  if (own && subtasks.some(({ id }) => id === own.id)) own.isListed = true; // from now on, the list says whether it exists
  if (own && !own.isListed) return own;
  const title = followUpTitle(failing.check);
  return subtasks.find(task => task.legend !== CLOSED_LEGEND && (task.id === own?.id || task.title === title));
}

export async function createFollowUp(failing: FailingCheck): Promise<NewTask> {
  const { task, pr, check } = failing;
  const sentence = failureSentence(`"${check.name}"`, pr.number, pr.url);
  const body = {
    project_id: task.project.id,
    parent_task_id: task.id,
    ...(task.type_id && { type_id: task.type_id }),
    title: followUpTitle(check),
    description: typedToLinkedHtml(check.link ? `${sentence}\nRun: ${check.link}` : sentence),
  };
  const created = await addTask(body, task.source);
  made.set(madeKey(failing), created);
  notifyTaskUpdated(task.id, task.source);
  return created;
}

/** The agent works in the folder of the task's own branch, since that is what the check has tested. */
export async function sendFollowUp(
  agent: AgentTool,
  { id }: FollowUp,
  failing: FailingCheck,
  checkout: string | null,
): Promise<void> {
  const { task, pr, check } = failing;
  const { message: _, ...followUp } = await fetchTaskDetail(id, task.source); // its description repeats the prompt
  const prompt = [
    taskStartPrompt(followUp),
    failureSentence(promptData(check.name), pr.number, pr.url && promptName(pr.url)),
    check.link
      ? `Its run: ${promptName(check.link)}. Use gh run view to read the failing logs, fix the cause on this branch, and commit.`
      : 'Fix the cause on this branch and commit.',
  ].join(' ');
  await startAgentWithRequest(agent, task, {
    title: `${agent.name} #${followUp.case_no}`,
    prompt,
    checkout,
    openFor: { ...followUp, project: task.project },
  });
}
