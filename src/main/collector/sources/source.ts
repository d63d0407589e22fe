// What the engine asks of the reader of one agent tool. Readers never throw: what cannot be read gives an empty result.
import type { SessionTotals } from '../../../contract/agents.js';
import type { AgentSession } from '../session.js';
import type { JsonRecord } from './values.js';

/** What decides where the tools keep their files. */
export interface Machine {
  env: NodeJS.ProcessEnv;
  home: string;
  platform: NodeJS.Platform;
}

export interface TranscriptRef {
  file: string;
  size: number;
  externalId: string;
  parentExternalId: string | null;
}

/** A tool that appends JSON lines to a file for each session. */
export interface TranscriptSource {
  cli: string;
  /** Where the tool keeps its files unless it is told otherwise. */
  folder: string;
  /** The transcripts in such a folder that changed at or after a time, sessions before their subagents. */
  listTranscripts(folder: string, since: number): TranscriptRef[];
  /** Folds the next lines of a transcript into its session. */
  applyRecords(session: AgentSession, records: JsonRecord[]): void;
}

/** The totals of a session as they stand. A fact that is null, empty or missing is one that the reader does not have. */
export interface SourceSnapshot extends SessionTotals {
  externalId: string;
  parentExternalId: string | null;
  cwd: string | null;
  branch?: string;
  model: string | null;
  provider: string | null;
  cliVersion?: string;
  costUsd?: number;
  phase: 'working' | 'needs_attention' | 'idle' | 'error';
}

/** A tool that keeps its sessions in SQLite. */
export interface DatabaseSource {
  cli: string;
  /** When its databases last changed; 0 when there are none. */
  latestMtime(): number;
  /** The sessions that were active at or after a time, each before its subagents. */
  readSessions(since: number): SourceSnapshot[];
}

export interface Sources {
  transcripts: TranscriptSource[];
  databases: DatabaseSource[];
}
