import { create } from 'zustand';

/** The state of the inbox's background sync. */
export const useInboxSyncStatus = create<{
  /** When the user's tasks were last read without a failure. */
  lastTaskSync: number | null;
  failing: boolean;
}>()(() => ({ lastTaskSync: null, failing: false }));
