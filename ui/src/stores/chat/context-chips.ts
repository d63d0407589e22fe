// What other screens have picked for the next message of the Home chat.
import { create } from 'zustand';
import type { ContextSource } from '#contract/chat.js';

export interface ContextChip {
  id: string;
  source: ContextSource;
  label: string;
  text: string;
}

interface ContextChips {
  /** In the order in which they were added. The limits on their number and length count only when the message is sent. */
  chips: readonly ContextChip[];
  add: (chip: Omit<ContextChip, 'id'>) => void;
  remove: (id: string) => void;
  clear: () => void;
}

let added = 0;

export const useContextChips = create<ContextChips>()(set => ({
  chips: [],
  add: chip => set(({ chips }) => ({ chips: [...chips, { ...chip, id: `ctx-${Date.now()}-${++added}` }] })),
  remove: id => set(({ chips }) => ({ chips: chips.filter(chip => chip.id !== id) })),
  clear: () => set({ chips: [] }),
}));

export const addContextChip = useContextChips.getState().add;
