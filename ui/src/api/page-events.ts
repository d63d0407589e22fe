// Typed window events, by which parts of the page notify each other without importing each other.
import type { Source } from './source.js';

export interface PageEvents {
  /** The user or an agent has changed a task. Without `taskId`, it may be any task. `isComment` is true for a new comment. */
  'qv:task-updated': { taskId?: number | undefined; source?: Source | undefined; isComment?: boolean };
  /** The answer to a change was lost, so the server may or may not have made the change. */
  'qv:answer-lost': Source;
  /** The agent of a task was set or removed. The value is the task's uniq id, or undefined for any task. */
  'qv:task-agent-changed': string | undefined;
  /** The start of an agent has created or found a worktree, or a revert has changed its files. The uniq id of its task, if any. */
  'qv:worktree-changed': string | undefined;
  /** The user has searched for installed tools again. */
  'qv:tools-scanned': undefined;
  /** The user was led to the agent in a terminal tab. The value is the tab's id. */
  'qv:agent-shown': string;
  /** The mode that the Agent Board has to show. */
  'qv:agent-board-mode': string;
}

export const tellPage = <Name extends keyof PageEvents>(name: Name, detail: PageEvents[Name]): void =>
  void window.dispatchEvent(new CustomEvent(name, { detail }));

/** Returns a function that removes the listener. */
export function onPageEvent<Name extends keyof PageEvents>(name: Name, onDetail: (detail: PageEvents[Name]) => void): () => void {
  const listener = (event: Event) => onDetail((event as CustomEvent<PageEvents[Name]>).detail);
  window.addEventListener(name, listener);
  return () => window.removeEventListener(name, listener);
}
