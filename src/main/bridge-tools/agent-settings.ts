// What the user lets agents have of the local bridge: which of its tools, and how much of a wiki page.
import { AGENT_TOOLSETS, WIKI_PAGE_LIMIT_DEFAULT, validWikiPageLimit, type AgentToolset } from '../../contract/settings.js';

const AGENT_TOOLSET_DEFAULT: AgentToolset = 'on_demand';

/** The value when it names a toolset. */
export const validAgentToolset = (value: unknown): AgentToolset | undefined => AGENT_TOOLSETS.find(t => t === value);

export const effectiveAgentToolset = (stored: unknown): AgentToolset => validAgentToolset(stored) ?? AGENT_TOOLSET_DEFAULT;

/** What a terminal is started for, as far as it decides about tools. */
export interface ToolsetRequest {
  taskId?: unknown;
  taskUniqId?: unknown;
  /** The reference of a spin-off of a task's thread. */
  spinoff?: unknown;
  /** The app starts the agent on its own. */
  autoApprove?: unknown;
}

/** An agent that works on a task always gets the tools that it needs; any other gets only the toolset that was asked for. */
export function toolsetFor(request: ToolsetRequest, stored: unknown): AgentToolset {
  const { taskId, taskUniqId, spinoff, autoApprove } = request;
  return taskId || taskUniqId || spinoff || autoApprove ? 'full' : effectiveAgentToolset(stored);
}

/** Checked at each use, so that no edited settings file widens it past what the server takes. */
export const effectiveWikiPageLimit = (stored: unknown) => validWikiPageLimit(stored) ?? WIKI_PAGE_LIMIT_DEFAULT;
