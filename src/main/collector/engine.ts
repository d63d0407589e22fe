// Collects what the agent tools have written into one record per session. It uses no timers, settings or network.
import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import { CLAUDE_SESSIONS } from '../../contract/agent-tools.js';
import type { SessionSummary } from '../../contract/agents.js';
import { recordOf, textOf } from '../../contract/values.js';
import { realPath } from '../../system/real-path.js';
import { DB_SETTLE_MS, LOOKBACK_MS } from './constants.js';
import { createTranscriptList } from './account-transcripts.js';
import { applyHookPhase, phaseForClaudeHook } from './hook-events.js';
import { readNewRecords } from './jsonl-tail.js';
import { askUser, MAIN_AGENT, workOn } from './questions.js';
import { createLinks, normalizeDir } from './links.js';
import {
  clearUsage,
  createSession,
  isMidTurn,
  learn,
  refreshStatus,
  setPhase,
  toSummary,
  touch,
  type AgentSession,
} from './session.js';
import type { DatabaseSource, Sources, SourceSnapshot, TranscriptRef, TranscriptSource } from './sources/source.js';
import { databaseOffsetKey, openStateFile, sessionKey } from './state-file.js';
import { HEAD_BYTES, sessionTitle } from './transcript-text.js';
import { createUpload, type SendBatch } from './upload.js';

export interface EngineOptions {
  statePath: string;
  sources: Sources;
  send: SendBatch;
  now: () => number;
  /** When the app was started. */
  appStartedAt?: number;
  /** Sessions in exactly these folders belong to the app itself, and are never tracked. */
  ignoreDirs?: string[];
  /** The folders of a tool's saved accounts. */
  accountFolders?: (cli: string) => string[];
  /** The linked code folders, by the uniq ids of their projects. */
  projectFolders?: () => Record<string, string>;
  /** Whether this process has told its terminal that it is waiting for the user. */
  waitsForUser?: (pid: number) => boolean;
}

function applySnapshot(session: AgentSession, snapshot: SourceSnapshot, appStartedAt: number): void {
  const { externalId: _id, parentExternalId: _parent, phase: lastPhase, ...facts } = snapshot;
  learn(session, facts);
  // An agent that was killed while it was asking leaves its question open in its database.
  const isLeftOpen = lastPhase === 'needs_attention' && (facts.lastEventAt ?? 0) < appStartedAt;
  const phase = isLeftOpen ? 'idle' : lastPhase;
  if (phase === session.phase) return;
  setPhase(session, phase, facts.lastEventAt);
  session.askedBy = phase === 'needs_attention' ? [MAIN_AGENT] : [];
}

function isRunning(pid: number): boolean {
  if (process.platform === 'win32') return true; // there, the process id from a hook's shell may be of another kind
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

export type CollectorEngine = ReturnType<typeof createEngine>;

export function createEngine({
  statePath,
  sources,
  send,
  now,
  appStartedAt = performance.timeOrigin,
  ignoreDirs = [],
  accountFolders = () => [],
  projectFolders = () => ({}),
  waitsForUser = () => false,
}: EngineOptions) {
  const { state, save } = openStateFile(statePath);
  const { offsets, sessions } = state;
  const { hint, linkTask, wasLaunched } = createLinks({ now, sessions, projectFolders });
  const listTranscripts = createTranscriptList({ sessions, accountFolders, wasLaunched });
  const uploadDirty = createUpload(send);
  const ignored = new Set(ignoreDirs.map(normalizeDir));
  let closed = false;

  const isIgnored = ({ cwd }: AgentSession) => cwd !== null && ignored.has(normalizeDir(cwd));
  const sessionOf = (cli: string, externalId: string, parentExternalId: string | null = null): AgentSession =>
    sessions.get(sessionKey(cli, externalId)) ?? createSession(cli, externalId, parentExternalId);

  /** Most agents write nothing when they end together with the app. */
  const hasEndedWithApp = ({ isInApp, lastEventAt }: AgentSession) =>
    isInApp && lastEventAt !== null && lastEventAt < appStartedAt;

  /** When Codex waits for the user, it tells only its terminal, and writes nothing to its transcript. */
  function followTerminal(session: AgentSession, time: number): void {
    const { cli, phase, askedBy, agentPid } = session;
    if (cli !== 'codex' || agentPid === null) return;
    const waits = waitsForUser(agentPid);
    if (waits && isMidTurn(session) && phase !== 'needs_attention') askUser(session, MAIN_AGENT, time);
    if (!waits && askedBy.length > 0) workOn(session, MAIN_AGENT, time);
  }

  /** Stores a changed session. Returns false for one in an ignored folder, which is removed instead. */
  function keep(session: AgentSession): boolean {
    const key = sessionKey(session.cli, session.externalId);
    if (isIgnored(session)) sessions.delete(key);
    else sessions.set(key, session);
    return sessions.has(key);
  }

  async function readTranscript(source: TranscriptSource, { externalId, parentExternalId }: TranscriptRef, file: string) {
    const key = sessionKey(source.cli, externalId);
    const start = offsets.get(file) ?? 0;
    let isFirstChunk = start === 0;
    let changed = false;
    // No `await` between applying records and storing their offset: if the state were saved there, they would count twice.
    for await (const { records, offset } of readNewRecords(file, start)) {
      if (closed) return;
      const session = sessionOf(source.cli, externalId, parentExternalId);
      source.applyRecords(session, records);
      offsets.set(file, offset);
      // Until a session names its folder, it may be one of the app's own, so it is not stored yet. If it does not do so in its
      // first turn, it never will.
      const neverNamesFolder = isFirstChunk && session.lastEventAt !== null;
      const isFolderSettled = Boolean(session.cwd) || neverNamesFolder;
      isFirstChunk = false;
      if (!isFolderSettled && !sessions.has(key)) continue;
      if (!keep(session)) continue;
      learn(session, { files: [...session.files.filter(other => other !== file), file] });
      changed = true;
    }
    const session = sessions.get(key);
    if (!changed || !session) return;
    if (!session.title && !session.titleTried) {
      const title = await sessionTitle(file);
      learn(session, { title, titleTried: (offsets.get(file) ?? 0) >= HEAD_BYTES });
    }
    await linkTask(session);
  }

  /** Returns the files to read for a changed transcript. First corrects their offsets, so that nothing counts twice. */
  function filesToRead(cli: string, { file, size, externalId }: TranscriptRef): string[] {
    const session = sessions.get(sessionKey(cli, externalId));
    // After a move, a link may lead from the old place to the new one.
    const isMoved = (old: string) => !existsSync(old) || realPath(old) === realPath(file);
    const movedFrom = session?.files.find(old => old !== file && basename(old) === basename(file) && isMoved(old));
    if (session && movedFrom) {
      offsets.set(file, offsets.get(movedFrom) ?? 0);
      offsets.delete(movedFrom);
      learn(session, { files: [...session.files.filter(old => old !== movedFrom && old !== file), file] });
    }
    const offset = offsets.get(file) ?? 0;
    const isRewritten = size < offset || (offset === 0 && session?.files.includes(file));
    if (!isRewritten) return [file];

    const files = [...new Set([...(session?.files ?? []), file])];
    for (const each of files) offsets.delete(each);
    if (session) {
      clearUsage(session);
      learn(session, { files: [] });
    }
    return files;
  }

  async function readDatabase(source: DatabaseSource, since: number): Promise<void> {
    const key = databaseOffsetKey(source.cli);
    const mtime = source.latestMtime();
    const readBefore = offsets.get(key) ?? 0;
    // A stored time in the future is ignored: the clock was ahead.
    if (readBefore <= now() && mtime <= readBefore) return;
    const readUpTo = Math.min(mtime, now() - DB_SETTLE_MS);
    for (const snapshot of source.readSessions(since)) {
      const session = sessionOf(source.cli, snapshot.externalId, snapshot.parentExternalId);
      applySnapshot(session, snapshot, appStartedAt);
      if (keep(session)) await linkTask(session);
    }
    offsets.set(key, readUpTo);
  }

  return {
    sessions: sessions as ReadonlyMap<string, AgentSession>,
    hint,

    /** Reads everything new from all sources. Two scans must not run at the same time. */
    async scan(): Promise<void> {
      const since = now() - LOOKBACK_MS;
      for (const source of sources.transcripts) {
        for (const ref of await listTranscripts(source, since)) {
          if (ref.size === (offsets.get(ref.file) ?? 0)) continue;
          if (closed) return;
          for (const file of filesToRead(source.cli, ref)) await readTranscript(source, ref, file);
        }
      }
      for (const source of sources.databases) {
        if (closed) return;
        await readDatabase(source, since);
      }
      const time = now();
      for (const session of sessions.values()) {
        // An agent that was killed while it was asking or at work does not report its end.
        const isOpen = session.phase === 'needs_attention' || (session.hookDriven && isMidTurn(session));
        if (isOpen && session.agentPid && !isRunning(session.agentPid)) {
          setPhase(session, 'idle', null);
          session.agentPid = null;
        }
        if (isMidTurn(session) && hasEndedWithApp(session)) setPhase(session, 'idle', null);
        followTerminal(session, time);
        refreshStatus(session, time);
      }
    },

    async applyHook(payload: unknown, agentPid: number | null = null): Promise<void> {
      const { session_id: id, cwd, agent_id: subagent } = recordOf(payload);
      if (!textOf(id)) return;
      const session = sessionOf(CLAUDE_SESSIONS, textOf(id));
      const phase = phaseForClaudeHook(payload, session);
      if (!phase) return;
      learn(session, { source: 'launch', orchestrator: 'desktop', hookDriven: true, agentPid });
      if (!subagent) learn(session, { cwd: textOf(cwd) }); // a subagent may have a worktree of its own
      if (!keep(session)) return;
      const time = now();
      touch(session, time);
      applyHookPhase(session, phase, payload, time);
      refreshStatus(session, time);
      await linkTask(session);
    },

    /** False if the server could not be asked. Two flushes must not run at the same time. */
    async flush(): Promise<boolean> {
      const accepted = await uploadDirty(sessions.values());
      if (accepted && !closed) save();
      return accepted;
    },

    /** Saves for the last time. After this, the state file belongs to the next engine. */
    close(): void {
      closed = true;
      save();
    },

    /** The sessions, newest first. */
    list(): SessionSummary[] {
      const time = now();
      const list = [...sessions.values()]
        .map(session => toSummary(session, time))
        .sort((a, b) => (b.lastEventAt ?? 0) - (a.lastEventAt ?? 0));
      // A process works only in its newest session, but Codex does not report that it has left an earlier one.
      const newestOf = new Map(list.toReversed().map(({ pid, uuid }) => [pid, uuid]));
      return list.map(session => (newestOf.get(session.pid) === session.uuid ? session : { ...session, pid: null }));
    },
  };
}
