// Text on its way into the composer, from dictation and the side chat. It waits here while no composer is shown.
import { create } from 'zustand';

interface ComposerInserts {
  pending: readonly string[];
  insert: (text: string) => void;
  take: () => readonly string[];
}

export const useComposerInserts = create<ComposerInserts>()((set, get) => ({
  pending: [],
  insert: text => set(({ pending }) => ({ pending: [...pending, text] })),
  take() {
    const { pending } = get();
    if (pending.length > 0) set({ pending: [] });
    return pending;
  },
}));

export function insertIntoComposer(text: string): void {
  if (text.trim()) useComposerInserts.getState().insert(text.trim());
}
