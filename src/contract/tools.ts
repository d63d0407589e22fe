import { flag, request, text, textOrNothing } from './channel.js';
import { task, type TaskIdentity } from './task.js';
import type { GitSummary, TaskWorktree } from './taskgit.js';

// These values go onto an agent's command line, where a leading hyphen would turn them into options.
export const MODEL_PATTERN = /^(?!-)[A-Za-z0-9._:/@-]{1,100}$/;
export const RESUME_ID_PATTERN = /^(?!-)[A-Za-z0-9-]{8,64}$/;

export const CLAUDE_MODELS = [
  { value: 'claude-opus-5-5', label: 'Opus 5.5' },
  { value: 'claude-sonnet-5-5', label: 'Sonnet 5.5' },
  { value: 'claude-haiku-4-5-20251001', label: 'Haiku 4.5' },
  { value: 'claude-fable-5-1', label: 'Fable 5.1' },
] as const;

export interface Tool {
  id: string;
  name: string;
  installed: boolean;
  /** Null when the tool is not installed. */
  path: string | null;
}
export interface AgentTool extends Tool {
  vendor: string;
  /** The program's own name. */
  bin: string;
}
export interface WorkspaceTool extends Tool {
  vendor: string;
  /** Whether the tool runs in a tab or opens a window of its own. */
  mode: 'terminal' | 'external';
}

/** The tools that the app can start on this machine, and those that it could start if they were installed. */
export interface ToolCatalogue {
  shells: Tool[];
  agents: AgentTool[];
  workspaces: WorkspaceTool[];
}

/** A PNG data URL by tool id; "<id>@dark" is the one for dark backgrounds. */
export type ToolIconMap = Record<string, string>;

export const tools = {
  tools: request('tools:list', flag).as<(force?: boolean) => ToolCatalogue>(),
  toolIcons: request('tools:icons').as<() => ToolIconMap>(),
  launchExternal: request('tools:launch-external', text, textOrNothing).as<(toolId: string, cwd?: string) => { name: string }>(),
  /**
   * Why no agent can start in the folder; null when one can. An agent that is to work on a certain commit can start only where
   * that commit is checked out and no file has changed.
   */
  agentStartProblem: request('tools:start-problem', text, textOrNothing).as<(folder: string, commit?: string) => string | null>(),
  /**
   * Why the user should be asked before an agent starts in the folder: the branch may bring commands that run. `unaskedTool` is a
   * tool that starts by itself, and so has to start without a question of its own. Null when nothing speaks against it.
   */
  whyAskFirst: request('tools:why-ask-first', text, textOrNothing).as<(folder: string, unaskedTool?: string) => string | null>(),
  /** The line to type for an agent's prompt: the text itself, or one that names a file in the folder with the text. */
  agentPromptLine: request('tools:prompt-line', text, text).as<(prompt: string, folder: string) => string>(),
  git: request('git:info', text).as<(cwd: string) => GitSummary>(),
  /** Null when the project has no folder and the user does not choose one. */
  createTaskWorktree: request('git:create-worktree', text, task).as<
    (projectKey: string, task: TaskIdentity) => TaskWorktree | null
  >(),
};
