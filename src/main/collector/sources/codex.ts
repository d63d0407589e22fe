// Codex writes each thread to sessions/<year>/<month>/<day>/rollout-<time>-<thread>.jsonl.
import { join, resolve, sep } from 'node:path';
import { isRecord, recordOf, textOf } from '../../../contract/values.js';
import { addUsage, clearUsage, learn, sessionUuid, setPhase, touch } from '../session.js';
import type { AgentSession, Phase, Usage } from '../session.js';
import { entriesOf, statsOf } from './files.js';
import type { Machine, TranscriptRef, TranscriptSource } from './source.js';
import { countOf, timeOf, versionOf, type JsonRecord } from './values.js';

const CLI = 'codex';
const UUID = '[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}';
/** After the user has gone back to an earlier message, the thread continues in a file with a second uuid. */
const ROLLOUT_PATTERN = new RegExp(`^rollout-.*-(${UUID})(?:_${UUID})?\\.jsonl$`, 'i');
const FOLDER_LEVELS = 3;

const APPROVAL_EVENTS = ['exec_approval_request', 'apply_patch_approval_request', 'request_user_input'];
const WORKING_EVENTS = ['task_started', 'user_message', 'agent_reasoning', 'exec_command_begin'];
const IDLE_EVENTS = ['task_complete', 'turn_aborted'];

function rolloutsIn(folder: string, depth: number): (TranscriptRef & { mtime: number })[] {
  return entriesOf(folder).flatMap(entry => {
    const file = folder + sep + entry.name;
    if (entry.isDirectory()) return depth < FOLDER_LEVELS ? rolloutsIn(file, depth + 1) : [];
    const externalId = entry.isFile() && ROLLOUT_PATTERN.exec(entry.name)?.[1];
    const stats = externalId ? statsOf(file) : undefined;
    return externalId && stats ? { file, size: stats.size, mtime: stats.mtimeMs, externalId, parentExternalId: null } : [];
  });
}

/** A thread's total needs all of its files, including those that would be too old by themselves. */
function listTranscripts(root: string, since: number): TranscriptRef[] {
  const rollouts = rolloutsIn(root, 0);
  const recent = new Set(rollouts.filter(({ mtime }) => mtime >= since).map(({ externalId }) => externalId));
  return rollouts.filter(({ externalId }) => recent.has(externalId));
}

/** In Codex's counts, the input includes what was read from and written to the cache. */
function usageOf(counts: JsonRecord): Usage {
  const cacheRead = countOf(counts['cached_input_tokens']);
  const cacheWrite = countOf(counts['cache_write_input_tokens']);
  const input = Math.max(0, countOf(counts['input_tokens']) - cacheRead - cacheWrite);
  return { input, output: countOf(counts['output_tokens']), cacheRead, cacheWrite };
}

function phaseOf({ type, error }: JsonRecord): Phase | null {
  const event = textOf(type);
  // A turn that the model's server has refused also ends as "complete".
  if (event === 'task_complete' && error) return 'error';
  if (APPROVAL_EVENTS.includes(event)) return 'needs_attention';
  if (WORKING_EVENTS.includes(event)) return 'working';
  return IDLE_EVENTS.includes(event) ? 'idle' : null;
}

/** A subagent's file may contain copies of its parent's records. */
const isOwn = (session: AgentSession, thread: unknown) =>
  !thread || textOf(thread).toLowerCase() === session.externalId.toLowerCase();

function applyMeta(session: AgentSession, meta: JsonRecord): void {
  learn(session, {
    cwd: textOf(meta['cwd']),
    branch: textOf(recordOf(meta['git'])['branch']),
    cliVersion: versionOf(meta['cli_version']),
    provider: textOf(meta['model_provider']) || 'openai',
  });
  if (!isOwn(session, meta['id'])) return;
  // The thread begins when Codex starts, although its file is only written with the first message. If several agents in one
  // folder wait for their first message, the times of their starts tell them apart.
  touch(session, timeOf(meta['timestamp']));
  const parent = textOf(meta['parent_thread_id']);
  if (parent) learn(session, { parentUuid: sessionUuid(CLI, parent) });
}

function applyEvent(session: AgentSession, event: JsonRecord, time: number | null): void {
  const phase = phaseOf(event);
  if (phase) setPhase(session, phase, time);
  // A fork's running totals begin with the parent's, and fall when the user goes back. So only older versions need them.
  const totals = recordOf(event['info'])['total_token_usage'];
  if (event['type'] === 'token_count' && isRecord(totals) && !session.countsRequests) {
    clearUsage(session);
    addUsage(session, usageOf(totals));
  }
}

function applyRecord(session: AgentSession, record: JsonRecord): void {
  const payload = recordOf(record['payload']);
  const time = timeOf(record['timestamp']);
  touch(session, time);
  switch (record['type']) {
    case 'session_meta':
      return applyMeta(session, payload);
    case 'turn_context':
      return learn(session, { model: textOf(payload['model']), cwd: textOf(payload['cwd']) });
    case 'event_msg':
      return applyEvent(session, payload, time);
    case 'token_usage_record':
      session.countsRequests = true;
      if (isOwn(session, payload['thread_id'])) addUsage(session, usageOf(recordOf(payload['usage'])));
  }
}

export const codexSource = ({ env, home }: Machine): TranscriptSource => ({
  cli: CLI,
  get folder() {
    return resolve(env['CODEX_HOME'] || join(home, '.codex'));
  },
  listTranscripts: (folder, since) => listTranscripts(join(folder, 'sessions'), since),
  applyRecords(session, records) {
    for (const record of records) applyRecord(session, record);
  },
});
