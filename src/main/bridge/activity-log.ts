// What agents, scripts and the app itself have done through the local bridge since the app was started.
import type { ActivityEntry } from '../../contract/bridge.js';
import { SOURCE_DESKTOP, SOURCE_V4 } from '../../contract/data.js';
import { Signal, type Off } from '../../system/signal.js';

const MAX_ACTIVITY = 500;

export interface ActivityLog {
  record(entry: Omit<ActivityEntry, 'at'>): void;
  /** Oldest first. Tasks on both servers can have the same id, so pass the server if it is known. */
  listActivity(taskId?: number, source?: string): ActivityEntry[];
  onActivity(listener: (entry: ActivityEntry) => void): Off;
  /** Called when the user changes: nobody may see what another user's agents have done. */
  forgetActivity(): void;
}

export function createActivityLog(now: () => number = Date.now): ActivityLog {
  const entries: ActivityEntry[] = [];
  const added = new Signal<[ActivityEntry]>();
  return {
    record(entry) {
      const kept = { at: new Date(now()).toISOString(), ...entry };
      entries.push(kept);
      if (entries.length > MAX_ACTIVITY) entries.shift();
      added.emit(kept);
    },
    listActivity(taskId, source) {
      const anyServer = source !== SOURCE_DESKTOP && source !== SOURCE_V4;
      return entries.filter(e => (!taskId || e.taskId === taskId) && (anyServer || e.source === source));
    },
    onActivity: listener =>
      added.on(entry => {
        try {
          listener(entry);
        } catch (e) {
          // The write was successful. If it were reported as failed, the agent would repeat it.
          console.warn('[bridge] a listener of the activity log failed', e);
        }
      }),
    forgetActivity: () => void entries.splice(0),
  };
}
