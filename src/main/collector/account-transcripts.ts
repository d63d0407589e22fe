// Lists the transcripts in the folders of the user's further logins. Only sessions that the app has started are read there.
import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import { isInside } from '../../system/inside.js';
import { readRecordsAt } from './jsonl-tail.js';
import { createSession, type AgentSession } from './session.js';
import type { TranscriptRef, TranscriptSource } from './sources/source.js';
import { sessionKey } from './state-file.js';
import { HEAD_BYTES } from './transcript-text.js';

interface AccountTranscriptOptions {
  sessions: ReadonlyMap<string, AgentSession>;
  /** The folders of a tool's saved accounts. */
  accountFolders: (cli: string) => string[];
  wasLaunched: (session: AgentSession) => boolean;
}

/** Identifies a transcript: all copies of a session have the same name. */
const nameOf = ({ externalId, file }: TranscriptRef) => `${externalId}/${basename(file)}`;

export function createTranscriptList({ sessions, accountFolders, wasLaunched }: AccountTranscriptOptions) {
  /** Transcripts of sessions that the app has not started. */
  const foreign = new Set<string>();

  async function isFromApp(source: TranscriptSource, folder: string, ref: TranscriptRef): Promise<boolean> {
    const isReadThere = (session: AgentSession | undefined) => session?.files.some(file => isInside(file, folder)) ?? false;
    const session = sessions.get(sessionKey(source.cli, ref.externalId));
    if (session?.source === 'launch' || isReadThere(session)) return true;
    if (ref.parentExternalId) return isReadThere(sessions.get(sessionKey(source.cli, ref.parentExternalId)));
    if (foreign.has(ref.file)) return false;

    const head = createSession(source.cli, ref.externalId);
    source.applyRecords(head, await readRecordsAt(ref.file, 'start', HEAD_BYTES));
    const parent = [...sessions.values()].find(({ uuid }) => uuid === head.parentUuid);
    if (wasLaunched(head) || isReadThere(parent)) return true;
    if (head.cwd && head.startedAt !== null) foreign.add(ref.file);
    return false;
  }

  /** If one folder is a link to another, or began as its copy, a session is read only from the first of them. */
  return async function listTranscripts(source: TranscriptSource, since: number): Promise<TranscriptRef[]> {
    const refs = source.listTranscripts(source.folder, since);
    const names = new Set(refs.map(nameOf));
    const isReadElsewhere = (ref: TranscriptRef) =>
      sessions
        .get(sessionKey(source.cli, ref.externalId))
        ?.files.some(file => file !== ref.file && basename(file) === basename(ref.file) && existsSync(file));
    for (const folder of accountFolders(source.cli)) {
      for (const ref of source.listTranscripts(folder, since)) {
        if (names.has(nameOf(ref)) || isReadElsewhere(ref) || !(await isFromApp(source, folder, ref))) continue;
        names.add(nameOf(ref));
        refs.push(ref);
      }
    }
    return refs;
  };
}
