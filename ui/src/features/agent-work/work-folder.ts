// Where an agent works on a task.
import type { TaskIdentity } from '#contract/task.js';
import { NOT_A_REPOSITORY, otherFolderNotice } from '#contract/taskgit.js';
import { tellPage } from '../../api/page-events.js';
import { sentenceOf } from '../../api/sentence.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { toast } from '../../kit/toaster.js';
import { toTaskIdentity } from '../../shared/tasks/task-identity.js';
import type { AgentPurpose } from './purposes.js';

/** Agents with these purposes need the task's code. */
const CODE_PURPOSES: readonly AgentPurpose[] = ['qa', 'fix', 'review'];

/** The task's worktree, or the linked folder itself when that is no repository. */
async function checkoutFor(projectKey: string, task: TaskIdentity, linkedFolder: string): Promise<string> {
  try {
    const { path, insteadOf } = await window.qv.taskGit.ensureWorktree(projectKey, task);
    if (insteadOf) toast.info(otherFolderNotice(path, insteadOf));
    tellPage('qv:worktree-ensured', task.taskUniqId);
    return path;
  } catch (e) {
    if (sentenceOf(e) === NOT_A_REPOSITORY) return linkedFolder;
    throw e;
  }
}

const folderOfItsOwn = ({ taskKey, taskId, taskUniqId }: TaskIdentity) =>
  window.qv.agentTaskFolder(taskKey ?? `task-${taskId}`, taskUniqId);

/** Finds the folder for an agent with a brief. One that continues a session of this computer works where that session did. */
export async function agentWorkFolder(
  task: TaskDetail,
  purpose: AgentPurpose,
  localFrom?: { cwd: string | null },
): Promise<string> {
  if (localFrom?.cwd) return localFrom.cwd;
  const { uniq_id: projectKey, name } = task.project;
  const linked = await window.qv.projectFolder(projectKey).catch(() => null);
  if (linked) return checkoutFor(projectKey, toTaskIdentity(task), linked);
  if (CODE_PURPOSES.includes(purpose))
    throw new Error(`Link a code folder to ${name} first (task Git panel), so the agent works on the task's code.`);
  return folderOfItsOwn(toTaskIdentity(task));
}

/** Finds the folder for a tool that is started without a profile. */
export async function taskStartFolder(task: TaskDetail): Promise<string> {
  const projectKey = task.project.uniq_id;
  const linked = projectKey && (await window.qv.projectFolder(projectKey));
  return linked ? checkoutFor(projectKey, toTaskIdentity(task), linked) : folderOfItsOwn(toTaskIdentity(task));
}
