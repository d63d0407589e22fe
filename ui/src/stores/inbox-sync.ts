import { create } from 'zustand';

/** The state of the inbox's background sync. */
export const useInboxSyncStatus = create<{
  /** End of the last look at my tasks in which no project failed. */
  lastTaskSync: number | null;
  failing: boolean;
}>()(() => ({ lastTaskSync: null, failing: false }));
