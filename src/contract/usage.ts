import type { AgentWith } from './agent-tools.js';
import { request } from './channel.js';

/** How much of a plan limit is used. */
export interface UsageWindow {
  /** "5h", "wk", or the name of the model that the limit is for. */
  label: string;
  /** The used part of the limit, from 0 to 100. */
  usedPercent: number;
  windowMinutes: number | null;
  /** Milliseconds since 1970, like all times here. */
  resetsAt: number | null;
  /** The window has started again since the usage was recorded. */
  resetSinceUpdate: boolean;
}

/** One login of an agent tool. */
export interface LoginUsage {
  /** The id of the agent tool, which several logins share. */
  id: AgentWith<'usage'>;
  name: string;
  windows: UsageWindow[];
  updatedAt: number | null;
  /** "unsupported" has no plan limits; "none" has no recorded usage. */
  status: 'none' | 'ok' | 'unsupported' | 'error';
  /** Why the usage could not be read. */
  error?: string;
  /** The folder of the login, as the app shows it. */
  home: string;
  account?: string | null;
  organization?: string | null;
  plan?: string | null;
}

export interface ProviderUsage {
  providers: LoginUsage[];
  checkedAt: number;
}

export const usage = {
  providerUsage: request('usage:providers').as<() => ProviderUsage>(),
};
