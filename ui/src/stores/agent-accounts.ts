// The saved logins of agent tools. They are loaded when a screen first needs them.
import { useEffect } from 'react';
import { create } from 'zustand';
import type { AccountLimits, AgentAccount } from '#contract/accounts.js';
import { sentenceOf } from '../api/sentence.js';

interface AgentAccounts {
  accounts: readonly AgentAccount[];
  limits: AccountLimits;
  /** Whether a load has ended, successfully or not. */
  loaded: boolean;
  error: string | null;
  /** Loads the accounts again, for example after one was added or removed. */
  load: () => Promise<void>;
}

export const useAgentAccounts = create<AgentAccounts>()(set => ({
  accounts: [],
  limits: { maxAccounts: 10, maxLabel: 40 },
  loaded: false,
  error: null,
  load: () =>
    window.qv.accounts.list().then(
      ({ accounts, limits }) => set({ accounts, limits, loaded: true, error: null }),
      (error: unknown) => set({ loaded: true, error: sentenceOf(error) }),
    ),
}));

/** The saved logins of one agent tool, or of all. */
export function useAccountsOf(kind?: AgentAccount['kind']): readonly AgentAccount[] {
  const accounts = useAgentAccounts(state => state.accounts);
  useEffect(() => {
    const { loaded, load } = useAgentAccounts.getState();
    if (!loaded) void load();
  }, []);
  return kind ? accounts.filter(account => account.kind === kind) : accounts;
}
