// What agents, scripts and the app itself did through the local bridge, until the app quits.
import type { ActivityEntry } from '../../contract/bridge.js';
import { SOURCE_DESKTOP, SOURCE_V4 } from '../../contract/data.js';
import { Signal, type Off } from '../../system/signal.js';

const MAX_ACTIVITY = 500;

export interface ActivityLog {
  record(entry: Omit<ActivityEntry, 'at'>): void;
  /** Oldest first. Task numbers repeat across the servers, so whoever knows the server names it. */
  listActivity(taskId?: number, source?: string): ActivityEntry[];
  onActivity(listener: (entry: ActivityEntry) => void): Off;
  /** What one person's agents did is not for the next one who signs in. */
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
          // The write is done: told that it failed, the agent would do it again.
          console.warn('[bridge] a listener of the activity log failed', e);
        }
      }),
    forgetActivity: () => void entries.splice(0),
  };
}
