import { create } from 'zustand';
import type { AutomationState } from '#contract/automations.js';

interface Store {
  /** Null until it is loaded. */
  state: AutomationState | null;
  error: string | null;
  setState: (state: AutomationState) => void;
  setError: (error: string) => void;
}

/** The automations as the main process last reported them. */
export const useAutomationsState = create<Store>()(set => ({
  state: null,
  error: null,
  setState: state => set({ state, error: null }),
  setError: error => set({ error }),
}));
