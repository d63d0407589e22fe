// What the page knows to have changed on the servers: what the user did here, and what agents did through the app's tools.
// Views compare it with the moment at which they asked last, so that nobody has to listen while nobody looks.
import { SOURCES } from '#contract/data.js';
import { onPageEvent, type PageEvents } from './page-events.js';
import { forgetReads } from './request.js';
import type { Source } from './source.js';

const KINDS = ['task', 'defect', 'wiki', 'to-do'] as const;

export interface Change {
  kind: (typeof KINDS)[number];
  source: Source;
  /** A task's id. Without it, any record of this kind on the server may have changed. */
  id?: number | undefined;
}

/** The newest change of each record, with its place among all changes. */
const newest = new Map<string, { change: Change; place: number }>();
const listeners = new Set<(change: Change) => void>();
let count = 0;

export function noteChange(change: Change): void {
  forgetReads();
  newest.set(`${change.kind} ${change.source} ${change.id}`, { change, place: ++count });
  for (const listener of listeners) listener(change);
}

/** When a question was asked. */
export interface Moment {
  /** Milliseconds since 1970. */
  at: number;
  /** How many changes were known. */
  changes: number;
}

export const thisMoment = (): Moment => ({ at: Date.now(), changes: count });

/** What has changed since that many changes were known. */
export const changesSince = (known: number): Change[] =>
  [...newest.values()].filter(({ place }) => place > known).map(({ change }) => change);

/** Returns the function that stops listening. */
export function onChange(listener: (change: Change) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function noteTask({ taskId, source }: PageEvents['qv:task-updated']): void {
  const id = taskId === undefined ? undefined : Number(taskId);
  for (const server of source ? [source] : SOURCES) noteChange({ kind: 'task', source: server, id });
}
// Some tests of what asks the servers have no page.
if (typeof window !== 'undefined') {
  onPageEvent('qv:task-updated', noteTask);
  onPageEvent('qv:answer-lost', source => KINDS.forEach(kind => noteChange({ kind, source })));
}

/** Whether a change is one of this task, or may be. */
export const isOfTask = ({ kind, source, id }: Change, task: { id: number; source: Source }): boolean =>
  kind === 'task' && source === task.source && (id === undefined || id === task.id);

/** For a view that shows records of this kind from one server. */
export const anyOf =
  (kind: Change['kind'], source: Source) =>
  (change: Change): boolean =>
    change.kind === kind && change.source === source;
