// Starts without a profile or a record on the server: an agent tool with a short prompt, or a workspace app.
import type { WorkspaceTool } from '#contract/tools.js';
import { sentenceOf } from '../../api/sentence.js';
import type { Source } from '../../api/source.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { fetchTaskDetail, notifyTaskUpdated, startTaskIfNew } from '../../api/tasks.js';
import { toast } from '../../kit/toaster.js';
import { openTaskTerminal } from '../../shared/tabs/open-terminal.js';
import { startOnce } from './start-once.js';
import { taskStartPrompt } from './task-start-prompt.js';
import { taskStartFolder } from './work-folder.js';

type AgentRef = Pick<WorkspaceTool, 'id' | 'name'>;

const titleFor = ({ name }: AgentRef, { case_no }: TaskDetail) => `${name} #${case_no}`;

export async function startAgentOnTask(tool: AgentRef, task: TaskDetail): Promise<void> {
  const cwd = await taskStartFolder(task);
  const prompt = taskStartPrompt(task, tool.name);
  openTaskTerminal(task, { title: titleFor(tool, task), toolId: tool.id, cwd, prompt });
}

export async function openToolForTask(tool: AgentRef & Pick<WorkspaceTool, 'mode'>, task: TaskDetail): Promise<void> {
  const cwd = await taskStartFolder(task);
  if (tool.mode === 'terminal') {
    const session = await window.qv.agentTaskSession(`qv-${task.case_no || task.uniq_id}`, task.uniq_id);
    openTaskTerminal(task, { title: titleFor(tool, task), toolId: tool.id, cwd, session });
  } else await window.qv.launchExternal(tool.id, cwd);
}

/** A task that gets an agent is being worked on, so its status follows. Never fails. */
export async function moveToInProgress(task: TaskDetail): Promise<void> {
  try {
    if (await startTaskIfNew(task)) notifyTaskUpdated(task.id, task.source);
  } catch (e) {
    toast.error(`The agent started, but the task could not be moved to In Progress: ${sentenceOf(e)}`);
  }
}

/** Does nothing while another start on the task is under way. */
export const startAgentOnInboxTask = (tool: AgentRef, { taskId, source }: { taskId: number; source: Source }): Promise<void> =>
  startOnce(`task-${source}-${taskId}`, async () => {
    const task = await fetchTaskDetail(taskId, source);
    await startAgentOnTask(tool, task);
    await moveToInProgress(task);
  });
