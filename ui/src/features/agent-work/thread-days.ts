// A task's sessions, and its spin-offs that have no session yet, by day.
import type { Spinoff, TaskAgentThread, ThreadSession } from '../../api/agent-board-records.js';
import { daysBetween, parseServerTime, today } from '../../shared/format/dates.js';

/** A spin-off without a session after this time was never started. */
const SPINOFF_STALE_MS = 3_600_000;

export type ThreadEntry = { at: number; session: ThreadSession } | { at: number; spinoff: Spinoff; neverStarted: boolean };

export interface ThreadDay {
  /** Local midnight, in milliseconds. */
  key: number;
  entries: ThreadEntry[];
}

/** "Today", "Yesterday", "Mon, May 4" */
export function dayLabel(key: number, now: number): string {
  const day = new Date(key);
  const age = daysBetween(day, today(now));
  if (age === 0) return 'Today';
  return age === 1 ? 'Yesterday' : day.toLocaleDateString(undefined, { weekday: 'short', month: 'short', day: 'numeric' });
}

/** The newest day first, and in each day the newest entry. */
export function threadDays({ sessions, spinoffs }: Pick<TaskAgentThread, 'sessions' | 'spinoffs'>, now: number): ThreadDay[] {
  const entries: ThreadEntry[] = sessions.map(session => ({
    at: parseServerTime(session.started_at) ?? parseServerTime(session.last_event_at) ?? now,
    session,
  }));
  for (const spinoff of spinoffs.filter(({ session_ids }) => session_ids.length === 0)) {
    const at = parseServerTime(spinoff.created) ?? now;
    entries.push({ at, spinoff, neverStarted: now - at > SPINOFF_STALE_MS });
  }
  const days: ThreadDay[] = [];
  for (const entry of entries.sort((a, b) => b.at - a.at)) {
    const day = today(entry.at);
    if (days.at(-1)?.key !== day.getTime()) days.push({ key: day.getTime(), entries: [] });
    days.at(-1)!.entries.push(entry);
  }
  return days;
}
