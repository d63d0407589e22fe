// Finds the folder in which an agent works on a task.
import type { TaskIdentity } from '#contract/task.js';
import { NOT_A_REPOSITORY } from '#contract/taskgit.js';
import { tellPage } from '../../api/page-events.js';
import { sentenceOf } from '../../api/sentence.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { toast } from '../../kit/toaster.js';
import { toTaskIdentity } from '../../shared/tasks/task-identity.js';

/** Long enough to be read although the agent's own screen appears at the same time. */
const NO_CODE_NOTICE_MS = 10_000;

/** The error if the user has to confirm the start first. */
export class AskFirst extends Error {}

export interface WorkFolder {
  path: string;
  /** The task's pull request is merged, so this is the project's own folder, which usually has the default branch. */
  merged?: true | undefined;
}

/** The task's worktree, or the linked folder itself if it is not a repository. */
async function checkoutFor(projectKey: string, task: TaskIdentity, linkedFolder: string, isUnread: boolean): Promise<WorkFolder> {
  try {
    const { path, merged, unread } = await window.qv.taskGit.ensureWorktree(projectKey, task, isUnread);
    if (unread) throw new AskFirst(unread);
    if (merged) toast.info("The task's pull request is merged, so this opens in the project's own folder.");
    tellPage('qv:worktree-changed', task.taskUniqId);
    return { path, merged };
  } catch (e) {
    if (sentenceOf(e) === NOT_A_REPOSITORY) return { path: linkedFolder };
    throw e;
  }
}

/** Null if none is linked. Fails if the folder does not exist: then git works in none of the project's worktrees. */
const linkedFolderOf = async ({ project }: TaskDetail): Promise<string | null> =>
  project.uniq_id ? window.qv.projectFolder(project.uniq_id) : null;

async function folderFor(task: TaskDetail, linked: string | null, isUnread = false): Promise<WorkFolder> {
  const identity = toTaskIdentity(task);
  if (linked) return checkoutFor(task.project.uniq_id, identity, linked, isUnread);
  const notice = `${task.project.name} has no code folder, so this opens without its code. Link one in the Git section of the task.`;
  toast.info(notice, { id: 'no-code-folder', duration: NO_CODE_NOTICE_MS });
  return { path: await window.qv.agentTaskFolder(identity.taskKey ?? `task-${task.id}`, task.uniq_id) };
}

/** The folder of the task's branch. For a project without code, a folder that the app keeps for the task. */
export const taskFolder = async (task: TaskDetail): Promise<string> => (await folderFor(task, await linkedFolderOf(task))).path;

export interface FolderNeeds {
  /** The folder with the task's work, if known. If it no longer exists, the task's own folder is used. */
  known?: string | null | undefined;
  /** The agent needs the task's code. */
  needsCode?: boolean;
  /** The agent has to work on exactly this commit. */
  commit?: string | undefined;
  /** The branch is a colleague's, and the user does not know yet what it contains. */
  isUnread?: boolean;
}

/** Fails with a sentence for the user where no agent may start. */
export async function agentWorkFolder(task: TaskDetail, needs: FolderNeeds = {}): Promise<WorkFolder> {
  const { known, needsCode = false, commit, isUnread } = needs;
  const problemIn = (folder: string) => window.qv.agentStartProblem(folder, commit);
  const linked = await linkedFolderOf(task);
  if (known && !(await problemIn(known))) return { path: known };
  if (needsCode && !linked)
    throw new Error(`Link a code folder to ${task.project.name} first (task Git panel), so the agent works on the task's code.`);
  const folder = await folderFor(task, linked, isUnread);
  const problem = await problemIn(folder.path);
  if (problem) throw new Error(problem);
  return folder;
}

const MERGED_RULE =
  "This task's pull request is merged, and this is the project's own folder, not the task branch. Commit changes only to a new " +
  'branch that you make for them, unless this brief says otherwise. Run git fetch first: if the folder lacks the ' +
  "merge, work in a new worktree of origin's default branch.";

/** What an agent has to know about the branch in its folder; empty if that is the task's own. */
export const branchRuleIn = ({ merged }: WorkFolder): string => (merged ? MERGED_RULE : '');
