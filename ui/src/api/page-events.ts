// Typed window events, by which parts of the page notify each other without importing each other.
import type { Source } from './source.js';

export interface PageEvents {
  /** A task was changed, by the user or by an agent. Without `taskId` it may be any. With `isComment`, it got a comment. */
  'qv:task-updated': { taskId?: number | undefined; source?: Source | undefined; isComment?: boolean };
  /** A server was asked to change something, and its answer was lost: it may have done so. */
  'qv:answer-lost': Source;
  /** The agent of a task was set or taken away: the task's uniq id, or nothing for any. */
  'qv:task-agent-changed': string | undefined;
  /** An agent's start has made or found a worktree, or a revert has changed its files. The uniq id of its task, if it has one. */
  'qv:worktree-changed': string | undefined;
  /** The user has had the installed tools looked up again. */
  'qv:tools-scanned': undefined;
  /** The user was led to the agent of a terminal tab: the tab's id. */
  'qv:agent-shown': string;
  /** The mode that the Agent Board is to show. */
  'qv:agent-board-mode': string;
}

export const tellPage = <Name extends keyof PageEvents>(name: Name, detail: PageEvents[Name]): void =>
  void window.dispatchEvent(new CustomEvent(name, { detail }));

/** Returns the function that stops listening. */
export function onPageEvent<Name extends keyof PageEvents>(name: Name, take: (detail: PageEvents[Name]) => void): () => void {
  const listener = (event: Event) => take((event as CustomEvent<PageEvents[Name]>).detail);
  window.addEventListener(name, listener);
  return () => window.removeEventListener(name, listener);
}
