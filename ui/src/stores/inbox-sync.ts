import { create } from 'zustand';

/** How well the inbox is fed. */
export const useInboxSyncStatus = create<{
  /** End of the last look at my tasks in which no project failed. */
  lastTaskSync: number | null;
  failing: boolean;
}>()(() => ({ lastTaskSync: null, failing: false }));
