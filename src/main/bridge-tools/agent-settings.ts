// What the user allows agents on the local bridge: which tools, and how much of a wiki page.
import { AGENT_TOOLSETS, WIKI_PAGE_LIMIT_DEFAULT, validWikiPageLimit, type AgentToolset } from '../../contract/settings.js';

const AGENT_TOOLSET_DEFAULT: AgentToolset = 'on_demand';

/** The value, if it is the name of a toolset. */
export const validAgentToolset = (value: unknown): AgentToolset | undefined => AGENT_TOOLSETS.find(t => t === value);

export const effectiveAgentToolset = (stored: unknown): AgentToolset => validAgentToolset(stored) ?? AGENT_TOOLSET_DEFAULT;

/** What a terminal was started for, as far as that decides about its tools. */
export interface ToolsetRequest {
  taskId?: unknown;
  taskUniqId?: unknown;
  /** The reference of a spin-off of a task's thread. */
  spinoff?: unknown;
  /** The app starts the agent by itself. */
  autoApprove?: unknown;
}

/** An agent that works on a task always gets the tools that it needs. Any other gets the toolset that was asked for. */
export function toolsetFor(request: ToolsetRequest, stored: unknown): AgentToolset {
  const { taskId, taskUniqId, spinoff, autoApprove } = request;
  return taskId || taskUniqId || spinoff || autoApprove ? 'full' : effectiveAgentToolset(stored);
}

/** The stored value is checked at each use, so that an edited settings file cannot exceed the server's limit. */
export const effectiveWikiPageLimit = (stored: unknown) => validWikiPageLimit(stored) ?? WIKI_PAGE_LIMIT_DEFAULT;
