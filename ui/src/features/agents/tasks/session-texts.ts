// The texts in a session's row. `now` is in milliseconds.
import type { BoardSession } from '../../../api/agent-board-records.js';
import { timeFormat } from '../../../kit/dates.js';
import { parseServerTime } from '../../../shared/format/dates.js';
import { formatSeconds } from '../../../shared/format/format-time.js';
import { isLiveState, STATE_LOOKS, type BoardItem } from './board-items.js';

/** A working agent's time continues between two polls, but at most this long after its last event. */
const LIVE_SECONDS_MAX = 300;

export function liveActiveSeconds({ active_seconds, status, last_event_at }: BoardSession, now: number): number {
  const recorded = Math.max(0, Math.round(active_seconds));
  const lastEvent = status === 'working' ? parseServerTime(last_event_at) : null;
  if (lastEvent === null) return recorded;
  return recorded + Math.min(LIVE_SECONDS_MAX, Math.max(0, Math.round((now - lastEvent) / 1000)));
}

const dateAndTime = timeFormat({ dateStyle: 'medium', timeStyle: 'short' });

/** Null for a time that is missing or unreadable. */
export function formatMoment(serverTime: string | null): string | null {
  const time = parseServerTime(serverTime);
  return time === null ? null : dateAndTime(time);
}

/** A title for a session without a task. */
export function boardSessionTitle({ branch, repo_name, started_at }: BoardSession): string {
  if (branch && repo_name) return `${branch} in ${repo_name}`;
  const start = formatMoment(started_at);
  return branch ?? repo_name ?? (start ? `Session from ${start}` : 'Agent session');
}

/** How long it has worked, or waited. */
export function sessionTimeBadge({ status, session }: BoardItem, now: number): string | null {
  if (isLiveState(status)) return formatSeconds(liveActiveSeconds(session, now));
  const lastEvent = status === 'attention' ? parseServerTime(session.last_event_at) : null;
  return lastEvent === null ? null : formatSeconds(Math.max(0, Math.floor((now - lastEvent) / 1000)));
}

export function statusSentence(item: BoardItem, now: number): string {
  const { label } = STATE_LOOKS[item.status];
  const time = sessionTimeBadge(item, now);
  const timed = item.status === 'attention' ? `Waiting for you for ${time}` : `${label} for ${time} of active time`;
  return [time ? timed : label, item.session.status_reason].filter(Boolean).join(': ');
}
