// Claude Code writes a session to <project>/<id>.jsonl, and each subagent to agent-<n>.jsonl below <project>/<id>/subagents.
import { basename, join, resolve, sep } from 'node:path';
import { CLAUDE_SESSIONS } from '../../../contract/agent-tools.js';
import { isRecord, recordOf, textOf } from '../../../contract/values.js';
import { MAIN_AGENT, workOn } from '../questions.js';
import { addUsage, learn, PHASE_TOOL_WAIT, setPhase, touch, type AgentSession, type Phase, type Usage } from '../session.js';
import { contentText } from '../transcript-text.js';
import { entriesOf, statsOf } from './files.js';
import type { Machine, TranscriptRef, TranscriptSource } from './source.js';
import { countOf, timeOf, versionOf, type JsonRecord } from './values.js';

const EXTENSION = '.jsonl';
/** Older versions copy the whole session for the request that sums it up. A user's own subagent may be called "compact-logs". */
const COPY_FOR_COMPACTION = /^agent-acompact-[\da-f]+\.jsonl$/;
const INTERRUPTED = '[Request interrupted by user';
/** Comes before a command that Claude Code has run itself, such as /compact or /clear, instead of passing it to the model. */
const LOCAL_COMMAND_CAVEAT = '<local-command-caveat>';
const LOCAL_COMMAND_OUTPUT = /^<local-command-std(?:out|err)>/;
const COMMAND = '<command-name>';

const foldersIn = (folder: string) => entriesOf(folder).flatMap(entry => (entry.isDirectory() ? folder + sep + entry.name : []));

function listTranscripts(root: string, since: number): TranscriptRef[] {
  const sessions: TranscriptRef[] = [];
  const subagents: TranscriptRef[] = [];
  function consider(list: TranscriptRef[], file: string, externalId: string, parentExternalId: string | null = null): void {
    const stats = statsOf(file);
    if (stats && stats.mtimeMs >= since) list.push({ file, size: stats.size, externalId, parentExternalId });
  }
  for (const project of foldersIn(root)) {
    for (const entry of entriesOf(project)) {
      const { name } = entry;
      const path = project + sep + name;
      if (entry.isDirectory()) {
        const folder = `${path}${sep}subagents`;
        for (const { name: file } of entriesOf(folder)) {
          if (!file.startsWith('agent-') || !file.endsWith(EXTENSION) || COPY_FOR_COMPACTION.test(file)) continue;
          consider(subagents, folder + sep + file, `${name}:${basename(file, EXTENSION)}`, name);
        }
      } else if (entry.isFile() && name.endsWith(EXTENSION)) consider(sessions, path, basename(name, EXTENSION));
    }
  }
  return [...sessions, ...subagents];
}

const usageOf = (usage: JsonRecord): Usage => ({
  input: countOf(usage['input_tokens']),
  output: countOf(usage['output_tokens']),
  cacheRead: countOf(usage['cache_read_input_tokens']),
  cacheWrite: countOf(usage['cache_creation_input_tokens']),
});

/** Each content block of a message has its own line, which repeats the message's usage. The last line counts. */
function countMessage(session: AgentSession, { id, usage }: JsonRecord): void {
  if (!isRecord(usage)) return;
  if (id && id === session.lastMessageId && session.lastMessageUsage) addUsage(session, session.lastMessageUsage, -1);
  session.lastMessageId = textOf(id) || null;
  session.lastMessageUsage = usageOf(usage);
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

  // A fork begins with a copy of its origin's history. The tokens and the time in that belong to the origin.
  const isCopy = Boolean(record['requestSessionId']) && record['requestSessionId'] !== record['sessionId'];
  if (isCopy) Object.assign(session, { startedAt: null, lastEventAt: null, activeSeconds: 0 });
  else countMessage(session, message);
  if (!session.hookDriven) setPhase(session, isCopy ? 'idle' : phaseAfter(message['stop_reason']), time);
}

/** Some actions of the user cause no hook. These count even if the phase comes from hooks, unless a hook has reported since. */
const isOutdated = ({ hookDriven, phaseAt }: AgentSession, time: number | null): boolean =>
  hookDriven && (time ?? 0) < (phaseAt ?? 0);

/** False for what Claude Code writes in the user's name, if no turn begins with it. */
function beginsTurn(session: AgentSession, { isMeta, isCompactSummary }: JsonRecord, text: string): boolean {
  const isLocalCommand = session.afterCaveat && text.startsWith(COMMAND);
  session.afterCaveat = text.startsWith(LOCAL_COMMAND_CAVEAT);
  return !isMeta && !isCompactSummary && !isLocalCommand && !LOCAL_COMMAND_OUTPUT.test(text);
}

function applyUserRecord(session: AgentSession, record: JsonRecord, time: number | null): void {
  const text = contentText(recordOf(record['message'])['content']);
  const isTurn = beginsTurn(session, record, text);
  if (text.startsWith(INTERRUPTED)) {
    if (!isOutdated(session, time)) setPhase(session, 'idle', time); // the user has pressed Esc
  } else if (isTurn && !session.hookDriven) {
    setPhase(session, 'working', time);
  }
}

function applyRecord(session: AgentSession, record: JsonRecord): void {
  const { type, gitBranch } = record;
  if (type === 'call-started' && session.phase === 'needs_attention') {
    const time = timeOf(record['timestamp']);
    if (!isOutdated(session, time)) workOn(session, MAIN_AGENT, time); // the user has allowed the call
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
  get folder() {
    return resolve(env['CLAUDE_CONFIG_DIR'] || join(home, '.claude'));
  },
  listTranscripts: (folder, since) => listTranscripts(join(folder, 'projects'), since),
  applyRecords(session, records) {
    for (const record of records) applyRecord(session, record);
  },
});
