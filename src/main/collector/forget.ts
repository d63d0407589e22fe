// Keeps the collector's state from growing for ever.
import { existsSync } from 'node:fs';
import { REMEMBERED_MS } from './constants.js';
import type { AgentSession } from './session.js';
import { isDatabaseOffset, type CollectorState } from './state-file.js';

/** False for a session without a time. */
export const isLongQuiet = ({ lastEventAt }: Pick<AgentSession, 'lastEventAt'>, now: number): boolean =>
  lastEventAt !== null && now - lastEventAt >= REMEMBERED_MS;

/** Its tool may have deleted the transcript. A database is not asked. */
const canBeResumed = ({ parentUuid, files }: AgentSession) =>
  parentUuid === null && (files.length === 0 || files.some(file => existsSync(file)));

/**
 * Removes the sessions that are uploaded and long quiet, together with their offsets: one that is resumed later is read from
 * its start, and gets its links back. `recentFiles` are the transcripts that have just been looked at. Whatever belongs to them
 * stays, or it would be read again at every scan.
 */
export function forgetLongQuiet(state: CollectorState, recentFiles: ReadonlySet<string>, now: number): void {
  const { sessions, offsets, keptLinks } = state;
  const needed = new Set(recentFiles);
  for (const [key, session] of sessions) {
    const { dirty, files, taskRef, spinoffRef } = session;
    if (dirty || !isLongQuiet(session, now) || files.some(file => recentFiles.has(file))) {
      for (const file of files) needed.add(file);
      continue;
    }
    sessions.delete(key);
    if ((taskRef || spinoffRef) && canBeResumed(session)) keptLinks.set(key, { taskRef, spinoffRef });
  }
  // Transcripts of the app's own sessions have an offset too, and no session here.
  for (const key of offsets.keys()) if (!isDatabaseOffset(key) && !needed.has(key)) offsets.delete(key);
}
