import type { AgentWith } from './agent-tools.js';
import { request, text } from './channel.js';

export const ACCOUNT_ID_PATTERN = /^acct-[a-f0-9]{12}$/;

/** A further login of an agent tool, kept in a configuration folder of its own. */
export interface AgentAccount {
  id: string;
  kind: AgentWith<'accountVariable'>;
  label: string;
  dir: string;
}

export interface AccountLimits {
  maxAccounts: number;
  /** The longest label, in characters. */
  maxLabel: number;
}

export const accounts = {
  list: request('accounts:list').as<() => { accounts: AgentAccount[]; limits: AccountLimits }>(),
  /** The user picks the folder; null when they cancel. */
  add: request('accounts:add', text, text).as<(kind: string, label: string) => AgentAccount | null>(),
  /** Forgets an account and leaves its folder alone. False when there was no such account. */
  remove: request('accounts:remove', text).as<(id: string) => boolean>(),
};
