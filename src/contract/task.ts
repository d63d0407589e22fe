import { asGiven, countOrNothing, fields, text, textOrNothing } from './channel.js';

/** A task's name for everything that works on branches, worktrees and agents. */
export interface TaskIdentity {
  taskUniqId: string;
  taskId?: number | undefined;
  taskKey?: string | undefined;
  caseNo?: unknown;
  title: string;
}

export const task = fields({
  taskUniqId: text,
  taskId: countOrNothing,
  taskKey: textOrNothing,
  caseNo: asGiven,
  title: text,
});

/** "PAX-412", or "#412" in a project without a short name. */
export const taskKeyOf = (task: { case_no?: number; project?: { short_name?: string | null } | null }): string =>
  task.project?.short_name ? `${task.project.short_name}-${task.case_no}` : `#${task.case_no}`;

/** In characters: the longest description that a new task can have, and as much as agents read of a longer one. */
export const DESCRIPTION_MAX = 20_000;

/** The name of a task type that stands for bugs. Each project names its own types. */
export const BUG_TYPE_PATTERN = /bug|defect/i;
