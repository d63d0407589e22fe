// The interfaces for reading the sessions of an agent tool. These never throw: what cannot be read gives an empty result.
import type { SessionTotals } from '../../../contract/agents.js';
import type { AgentSession } from '../session.js';
import type { JsonRecord } from './values.js';

/** What determines the folders of the tools' files. */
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

/** A tool that appends JSON lines to one file per session. */
export interface TranscriptSource {
  cli: string;
  /** The tool's default folder. */
  folder: string;
  /** The transcripts in such a folder that have changed since then, with sessions before their subagents. */
  listTranscripts(folder: string, since: number): TranscriptRef[];
  /** Applies the next lines of a transcript to its session. */
  applyRecords(session: AgentSession, records: JsonRecord[]): void;
}

/** The current totals of a session. A value that is null, empty or missing is unknown. */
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

/** A tool that stores its sessions in SQLite. */
export interface DatabaseSource {
  cli: string;
  /** When its databases last changed; 0 when there are none. */
  latestMtime(): number;
  /** The sessions that were active since then, each before its subagents. */
  readSessions(since: number): SourceSnapshot[];
}

export interface Sources {
  transcripts: TranscriptSource[];
  databases: DatabaseSource[];
}
