// What a new task needs, and how it is created.
import { SOURCE_V4 } from '#contract/data.js';
import { typedToHtml } from '#contract/html-text.js';
import { DESCRIPTION_MAX } from '#contract/task.js';
import { lengthProblem, plainDigits } from '#contract/text.js';
import type { BacklogPage } from '../../api/backlog.js';
import type { ProjectDetail } from '../../api/projects.js';
import { checkDuration, checkStoryPoints, checkTaskTitle } from '../../api/task-fields.js';
import { addTask, notifyTaskUpdated, type NewTask, type TaskType } from '../../api/tasks.js';
import { toast } from '../../kit/toaster.js';
import { assignTaskAgent } from '../../shared/agents/task-agents.js';

/** The choice that leaves a field to the server. */
export const NONE = 'none';

export const NEW_TASK_DEFAULTS = {
  title: '',
  description: '',
  typeId: NONE,
  priority: '1',
  assignee: NONE,
  sprint: NONE,
  dueDate: '',
  storyPoints: '',
  estimate: '',
  agent: NONE,
};
export type NewTaskForm = typeof NEW_TASK_DEFAULTS;

/** Features are planned elsewhere. */
export const offeredTypes = (types: readonly TaskType[]): TaskType[] =>
  types.filter(({ short_name, name }) => ![short_name, name].some(text => /^feat/i.test(text)));

type Choices = readonly { id: number }[];

/** What the fields of a new task offer. */
export interface NewTaskChoices extends Pick<BacklogPage, 'types' | 'members' | 'sprints'> {
  /** Empty until they are known. */
  agents: Choices;
}

const offeredOr = (value: string, choices: Choices): string => (choices.some(({ id }) => String(id) === value) ? value : NONE);

/**
 * The form is kept between openings. A person, a sprint or another choice that no longer exists is left to the server: the field
 * could not show it, and the task would get it without the user seeing it.
 */
export const withOfferedChoices = (form: NewTaskForm, { types, members, sprints, agents }: NewTaskChoices): NewTaskForm => ({
  ...form,
  typeId: offeredOr(form.typeId, offeredTypes(types)),
  assignee: offeredOr(
    form.assignee,
    members.map(({ user_id }) => ({ id: user_id })),
  ),
  sprint: offeredOr(form.sprint, sprints),
  agent: agents.length > 0 ? offeredOr(form.agent, agents) : form.agent,
});

/** What is wrong with each field, in words for the user. The form shows the first problem. */
export const newTaskProblems = (form: NewTaskForm, hasDefaultType: boolean) => ({
  title: checkTaskTitle(form.title),
  description: lengthProblem('the description', form.description, DESCRIPTION_MAX),
  type: hasDefaultType || form.typeId !== NONE ? null : 'Choose a type. This project has no default task type.',
  storyPoints: checkStoryPoints(form.storyPoints),
  estimate: checkDuration(form.estimate),
});

const chosenId = (value: string) => (value === NONE ? undefined : Number(value));

/** Fields that were left out take the project's defaults. */
export const newTaskBody = (projectId: number, form: NewTaskForm) => ({
  project_id: projectId,
  title: form.title.trim(),
  description: typedToHtml(form.description),
  type_id: chosenId(form.typeId),
  priority: form.priority,
  assign_to: chosenId(form.assignee),
  milestone_id: chosenId(form.sprint),
  due_date: form.dueDate || undefined,
  story_point: form.storyPoints.trim() ? Number(plainDigits(form.storyPoints)) : undefined,
  estimated_hours: plainDigits(form.estimate) || undefined,
});

/** Creates the task. Once the server has it, a failure to assign its agent is not reported as a failed creation. */
export async function createTask({ id, source }: ProjectDetail, form: NewTaskForm): Promise<NewTask> {
  const task = await addTask(newTaskBody(id, form), source);
  const agent = chosenId(form.agent);
  if (agent !== undefined && source !== SOURCE_V4)
    await assignTaskAgent(task, agent).catch(() => toast.error('The task was created, but its agent could not be set.'));
  notifyTaskUpdated(task.id, source);
  return task;
}
