import { flag, numberAsGiven, push, request, text } from './channel.js';

/** How much of a wiki page agents read at once, in characters. */
export const WIKI_PAGE_LIMIT_MIN = 5000;
export const WIKI_PAGE_LIMIT_MAX = 200_000;
export const WIKI_PAGE_LIMIT_DEFAULT = 20_000;

/** The limit as a number, if it is allowed. It may come as text. */
export function validWikiPageLimit(value: unknown): number | undefined {
  const limit = typeof value === 'string' && /^\s*[\d.]+\s*$/.test(value) ? Number(value) : value;
  const valid = Number.isInteger(limit) && Number(limit) >= WIKI_PAGE_LIMIT_MIN && Number(limit) <= WIKI_PAGE_LIMIT_MAX;
  return valid ? Number(limit) : undefined;
}

export const AGENT_TOOLSETS = ['off', 'on_demand', 'full'] as const;
export type AgentToolset = (typeof AGENT_TOOLSETS)[number];

export interface SettingsSnapshot {
  agentTracking: boolean;
  serverUrl: string;
  version: string;
  notifications: boolean;
  agentWikiPageLimit: number;
  agentQuorvelTools: AgentToolset;
}

export const settings = {
  settings: request('settings:get').as<() => SettingsSnapshot>(),
  setAgentTracking: request('settings:set-tracking', flag).as<(enabled: boolean) => void>(),
  /** The menu and the Agent Board can also switch it. */
  onAgentTracking: push('settings:tracking').of<boolean>(),
  setNotifications: request('settings:set-notifications', flag).as<(enabled: boolean) => boolean>(),
  setAgentWikiPageLimit: request('settings:set-wiki-page-limit', numberAsGiven).as<(limit: number) => number>(),
  setAgentQuorvelTools: request('settings:set-agent-tools', text).as<(toolset: string) => AgentToolset>(),
};
