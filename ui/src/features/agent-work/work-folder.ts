// Where an agent works on a task.
import type { TaskIdentity } from '#contract/task.js';
import { NOT_A_REPOSITORY, otherFolderNotice, takeInCommand } from '#contract/taskgit.js';
import { tellPage } from '../../api/page-events.js';
import { sentenceOf } from '../../api/sentence.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { toast } from '../../kit/toaster.js';
import { toTaskIdentity } from '../../shared/tasks/task-identity.js';

/** The task's worktree, or the linked folder itself when that is no repository. */
async function checkoutFor(projectKey: string, task: TaskIdentity, linkedFolder: string): Promise<string> {
  try {
    const { path, insteadOf } = await window.qv.taskGit.ensureWorktree(projectKey, task);
    if (insteadOf) toast.info(otherFolderNotice(path, insteadOf));
    tellPage('qv:worktree-changed', task.taskUniqId);
    return path;
  } catch (e) {
    if (sentenceOf(e) === NOT_A_REPOSITORY) return linkedFolder;
    throw e;
  }
}

/** Null without one. Fails when it is not there: then git works in none of the project's worktrees, wherever they lie. */
const linkedFolderOf = async ({ project }: TaskDetail): Promise<string | null> =>
  project.uniq_id ? window.qv.projectFolder(project.uniq_id) : null;

async function folderFor(task: TaskDetail, linked: string | null): Promise<string> {
  const identity = toTaskIdentity(task);
  if (linked) return checkoutFor(task.project.uniq_id, identity, linked);
  return window.qv.agentTaskFolder(identity.taskKey ?? `task-${task.id}`, task.uniq_id);
}

/** The folder of the task's branch; in a project without code, a folder that the app keeps for the task. */
export const taskFolder = async (task: TaskDetail): Promise<string> => folderFor(task, await linkedFolderOf(task));

export interface FolderNeeds {
  /** Where the work lies, as far as is known. It may be gone, and then the task's own folder takes its place. */
  known?: string | null | undefined;
  /** The agent can do nothing without the task's code. */
  needsCode?: boolean;
  /** The agent starts by itself. */
  unasked?: boolean;
  /** The agent is to work on just this commit. */
  commit?: string | undefined;
}

/** Fails with a sentence for the user where no agent may start. */
export async function agentWorkFolder(task: TaskDetail, needs: FolderNeeds = {}): Promise<string> {
  const { known, needsCode = false, unasked = false, commit } = needs;
  const problemIn = (folder: string) => window.qv.agentStartProblem(folder, unasked, commit);
  const linked = await linkedFolderOf(task);
  if (known && !(await problemIn(known))) return known;
  if (needsCode && !linked)
    throw new Error(`Link a code folder to ${task.project.name} first (task Git panel), so the agent works on the task's code.`);
  const folder = await folderFor(task, linked);
  const problem = await problemIn(folder);
  if (problem) throw new Error(problem);
  return folder;
}

/** What an agent has to do first when others have pushed to its branch; empty when it is up to date. */
export async function branchRuleIn(folder: string): Promise<string> {
  const branch = await window.qv.branchBehindOrigin(folder).catch(() => null);
  if (!branch) return '';
  return `Origin has commits of your branch that are missing in this folder. Take them in before you change anything: ${takeInCommand(branch)}\nNever push this branch by force.`;
}
