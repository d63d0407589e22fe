import { flag, request, text, textOrNothing } from './channel.js';
import { task, type TaskIdentity } from './task.js';

export const tools = {
  tools: request('tools:list', flag).as<(force?: boolean) => unknown>(),
  /** Image addresses by tool; "<id>@dark" is the one for dark surroundings. */
  toolIcons: request('tools:icons').as<() => Record<string, string>>(),
  launchExternal: request('tools:launch-external', text, textOrNothing).as<(toolId: string, cwd?: string) => unknown>(),
  git: request('git:info', text).as<(cwd: string) => unknown>(),
  createTaskWorktree: request('git:create-worktree', text, task).as<(projectKey: string, task: TaskIdentity) => unknown>(),
};
