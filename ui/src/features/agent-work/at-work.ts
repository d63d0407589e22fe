// Who has an agent at work on a task, for whoever is about to start another one.
import { create } from 'zustand';
import type { TaskAgentThread } from '../../api/agent-board-records.js';
import { isLiveStatus } from '../../shared/agents/agent-sessions.js';
import { parseServerTime } from '../../shared/format/dates.js';

/** What was not heard of for so long is not at work, whatever it said last: its computer may have gone. */
const HEARD_OF_MS = 600_000;

/** Their names, each once. A start counts before its session is known. */
export function peopleAtWork({ sessions, spinoffs }: Pick<TaskAgentThread, 'sessions' | 'spinoffs'>, now: number): string[] {
  const isRecent = (time: string | null) => now - (parseServerTime(time) ?? 0) < HEARD_OF_MS;
  const working = sessions.filter(({ status, last_event_at }) => isLiveStatus(status) && isRecent(last_event_at));
  const starting = spinoffs.filter(({ session_ids, created }) => session_ids.length === 0 && isRecent(created));
  return [...new Set([...working.map(({ user_name }) => user_name), ...starting.map(({ created_by_name }) => created_by_name)])];
}

/** By the uniq id of the task, as its AI work was last read. */
const useNames = create<Readonly<Record<string, string>>>()(() => ({}));

export const noteThread = (taskUniqId: string, thread: TaskAgentThread): void =>
  useNames.setState({ [taskUniqId]: peopleAtWork(thread, Date.now()).join(', ') });

/** Empty when nobody is known to be. */
export const usePeopleAtWork = (taskUniqId: string): string => useNames(names => names[taskUniqId] ?? '');
