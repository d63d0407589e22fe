// The changes on the servers that the page knows of: those by the user here, and those by agents through the app's tools. A view
// compares them with the time of its last question. So it need not listen while it is out of sight.
import { RECORD_KINDS, type RecordChange } from '#contract/bridge.js';
import { SOURCES } from '#contract/data.js';
import { onPageEvent, type PageEvents } from './page-events.js';
import { forgetReads } from './request.js';
import type { Source } from './source.js';

export interface Change extends RecordChange {
  source: Source;
}

/** The newest change of each record, with its position among all changes. */
const newest = new Map<string, { change: Change; place: number }>();
const listeners = new Set<(change: Change) => void>();
let count = 0;

export function noteChange(change: Change): void {
  forgetReads();
  newest.set(`${change.kind} ${change.source} ${change.id}`, { change, place: ++count });
  for (const listener of listeners) listener(change);
}

/** The time of a question. */
export interface Moment {
  /** Milliseconds since 1970. */
  at: number;
  /** The number of changes that were known. */
  changes: number;
}

export const thisMoment = (): Moment => ({ at: Date.now(), changes: count });

/** The changes after the first `known` ones. */
export const changesSince = (known: number): Change[] =>
  [...newest.values()].filter(({ place }) => place > known).map(({ change }) => change);

/** Returns a function that removes the listener. */
export function onChange(listener: (change: Change) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function noteTask({ taskId, source }: PageEvents['qv:task-updated']): void {
  const id = taskId === undefined ? undefined : Number(taskId);
  for (const server of source ? [source] : SOURCES) noteChange({ kind: 'task', source: server, id });
}
// Some unit tests have no window.
if (typeof window !== 'undefined') {
  onPageEvent('qv:task-updated', noteTask);
  onPageEvent('qv:answer-lost', source => RECORD_KINDS.forEach(kind => noteChange({ kind, source })));
}

/** Whether a change concerns this task, or may do so. */
export const isOfTask = ({ kind, source, id }: Change, task: { id: number; source: Source }): boolean =>
  kind === 'task' && source === task.source && (id === undefined || id === task.id);

/** For a view with records of one kind from one server. */
export const anyOf =
  (kind: Change['kind'], source: Source) =>
  (change: Change): boolean =>
    change.kind === kind && change.source === source;
