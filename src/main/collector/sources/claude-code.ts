// Claude Code writes <project>/<id>.jsonl for a session, and agent-<n>.jsonl below <project>/<id>/subagents for each subagent.
import { basename, join, resolve, sep } from 'node:path';
import { CLAUDE_SESSIONS } from '../../../contract/agent-tools.js';
import { isRecord, recordOf, textOf } from '../../../contract/values.js';
import { addUsage, learn, PHASE_TOOL_WAIT, setPhase, touch, type AgentSession, type Phase } from '../session.js';
import { asTitle, contentText } from '../transcript-text.js';
import { entriesOf, statsOf } from './files.js';
import type { Machine, TranscriptRef, TranscriptSource } from './source.js';
import { countOf, timeOf, versionOf, type JsonRecord } from './values.js';

const EXTENSION = '.jsonl';
const INTERRUPTED = '[Request interrupted by user';

const foldersIn = (folder: string) => entriesOf(folder).flatMap(entry => (entry.isDirectory() ? folder + sep + entry.name : []));

function subagentFiles(folder: string): string[] {
  return entriesOf(folder).flatMap(entry => {
    const path = folder + sep + entry.name;
    // The agents of a workflow have a folder for each of its runs.
    if (entry.name === 'workflows') return foldersIn(path).flatMap(subagentFiles);
    return entry.name.startsWith('agent-') && entry.name.endsWith(EXTENSION) ? path : [];
  });
}

function listTranscripts(root: string, since: number): TranscriptRef[] {
  const sessions: TranscriptRef[] = [];
  const subagents: TranscriptRef[] = [];
  function consider(file: string, parentExternalId: string | null): void {
    const stats = statsOf(file);
    if (!stats || stats.mtimeMs < since) return;
    const name = basename(file, EXTENSION);
    const externalId = parentExternalId ? `${parentExternalId}:${name}` : name;
    (parentExternalId ? subagents : sessions).push({ file, size: stats.size, externalId, parentExternalId });
  }
  for (const project of foldersIn(root)) {
    for (const entry of entriesOf(project)) {
      const path = project + sep + entry.name;
      if (entry.isDirectory()) for (const file of subagentFiles(`${path}${sep}subagents`)) consider(file, entry.name);
      else if (entry.isFile() && entry.name.endsWith(EXTENSION)) consider(path, null);
    }
  }
  return [...sessions, ...subagents];
}

/** Each content block of a message has a line of its own that repeats the message's usage; the last one holds. */
function countMessage(session: AgentSession, { id, usage }: JsonRecord): void {
  if (!isRecord(usage)) return;
  if (id && id === session.lastMessageId && session.lastMessageUsage) addUsage(session, session.lastMessageUsage, -1);
  session.lastMessageId = textOf(id) || null;
  session.lastMessageUsage = {
    input: countOf(usage['input_tokens']),
    output: countOf(usage['output_tokens']),
    cacheRead: countOf(usage['cache_read_input_tokens']),
    cacheWrite: countOf(usage['cache_creation_input_tokens']),
  };
  addUsage(session, session.lastMessageUsage);
}

function phaseAfter(stopReason: unknown): Phase {
  if (stopReason === 'tool_use') return PHASE_TOOL_WAIT;
  return stopReason ? 'idle' : 'working';
}

function applyAnswer(session: AgentSession, record: JsonRecord, time: number | null): void {
  const message = recordOf(record['message']);
  const model = textOf(message['model']);
  if (model && !model.startsWith('<')) learn(session, { model, provider: /^glm/i.test(model) ? 'zai' : 'anthropic' });

  // A fork begins with a copy of its origin's history, whose tokens and time the origin has spent.
  const isCopy = Boolean(record['requestSessionId']) && record['requestSessionId'] !== record['sessionId'];
  if (isCopy) Object.assign(session, { startedAt: null, lastEventAt: null, activeSeconds: 0 });
  else countMessage(session, message);
  if (!session.hookDriven) setPhase(session, isCopy ? 'idle' : phaseAfter(message['stop_reason']), time);
}

/** For what the user does without a hook: it counts even where hooks own the phase, unless one has come since. */
function setPhasePastHooks(session: AgentSession, phase: Phase, time: number | null): void {
  const isOutdated = session.hookDriven && (time ?? 0) < (session.phaseAt ?? 0);
  if (!isOutdated) setPhase(session, phase, time);
}

function applyUserRecord(session: AgentSession, record: JsonRecord, time: number | null): void {
  if (contentText(recordOf(record['message'])['content']).startsWith(INTERRUPTED)) {
    setPhasePastHooks(session, 'idle', time); // Esc
  } else if (record['isMeta'] !== true && !session.hookDriven) {
    setPhase(session, 'working', time);
  }
}

function applyRecord(session: AgentSession, record: JsonRecord): void {
  const { type, gitBranch } = record;
  if (type === 'custom-title' && asTitle(record['customTitle'])) {
    session.title = asTitle(record['customTitle']);
    session.titleIsCustom = true;
  } else if (type === 'ai-title' && !session.titleIsCustom) {
    session.title = asTitle(record['aiTitle']) || session.title;
  } else if (type === 'call-started' && session.phase === 'needs_attention') {
    setPhasePastHooks(session, 'working', timeOf(record['timestamp'])); // the user has allowed the call
  }
  if (type !== 'user' && type !== 'assistant') return;

  const branch = gitBranch === 'HEAD' ? null : textOf(gitBranch);
  learn(session, { cwd: textOf(record['cwd']), branch, cliVersion: versionOf(record['version']) });
  const time = timeOf(record['timestamp']);
  touch(session, time);
  if (type === 'assistant') applyAnswer(session, record, time);
  else applyUserRecord(session, record, time);
}

export const claudeCodeSource = ({ env, home }: Machine): TranscriptSource => ({
  cli: CLAUDE_SESSIONS,
  listTranscripts: since => listTranscripts(resolve(env['CLAUDE_CONFIG_DIR'] || join(home, '.claude'), 'projects'), since),
  applyRecords(session, records) {
    for (const record of records) applyRecord(session, record);
  },
});
