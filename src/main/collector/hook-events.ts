// Claude Code's hooks: the only way to learn of a permission prompt, which writes nothing to the transcript.
import { listOf, recordOf, textOf } from '../../contract/values.js';
import { AGENT_HEADER } from './hook-server.js';
import { askUser, workOn } from './questions.js';
import { isMidTurn, setPhase, type AgentSession, type Phase } from './session.js';

const RELAY_TIMEOUT_S = 2;

const CLAUDE_EVENT_PHASE = new Map<string, Phase>([
  ['SessionStart', 'idle'],
  ['UserPromptSubmit', 'working'],
  ['PreToolUse', 'working'],
  ['PostToolUse', 'working'],
  ['PostToolUseFailure', 'working'],
  ['PermissionRequest', 'needs_attention'],
  ['Notification', 'needs_attention'],
  ['Stop', 'idle'],
  ['StopFailure', 'error'],
  ['SessionEnd', 'done'],
  ['SubagentStop', 'working'],
]);

function isAgentAtWork(task: unknown): boolean {
  const { type, status } = recordOf(task);
  return status === 'running' && (type === 'subagent' || type === 'workflow');
}

/** Null for a payload that says nothing about the phase. */
export function phaseForClaudeHook(payload: unknown, session: Pick<AgentSession, 'askedBy' | 'phase'>): Phase | null {
  const { hook_event_name: event, source, background_tasks: tasks, agent_id: subagent } = recordOf(payload);
  // A subagent that got a No may end without another word. Otherwise its end says nothing of the session.
  if (event === 'SubagentStop' && !session.askedBy.includes(textOf(subagent))) return null;
  // An automatic compaction starts the session anew in the middle of a turn.
  if (event === 'SessionStart' && source === 'compact') return null;
  // Another Stop follows when the agents in the background are done.
  if (event === 'Stop' && listOf(tasks).some(isAgentAtWork)) return 'working';
  // An agent that is ended in the middle of its turn, as when the app quits, has not finished.
  if (event === 'SessionEnd' && isMidTurn(session)) return 'idle';
  return CLAUDE_EVENT_PHASE.get(textOf(event)) ?? null;
}

/** Claude Code tells the main agent that something in the background has ended as if the user had written it. */
const TASK_HAS_ENDED = /^<task-notification>\s*<task-id>([^<]+)/;

export function applyHookPhase(session: AgentSession, phase: Phase, payload: unknown, time: number): void {
  const { hook_event_name: event, agent_id: subagent, prompt } = recordOf(payload);
  if (event === 'SessionEnd') session.agentPid = null;
  const endedTask = TASK_HAS_ENDED.exec(textOf(prompt))?.[1];
  // Whoever writes to the agent has mostly answered its questions. It reminds the user of one that still stands.
  const isFromUser = event === 'UserPromptSubmit' && !endedTask;
  /** It may cross the user's answer. */
  const isReminder = event === 'Notification' && session.phase === 'needs_attention';
  if (event === 'PermissionRequest') askUser(session, textOf(subagent), time);
  else if (phase === 'working' && !isFromUser) workOn(session, endedTask ?? textOf(subagent), time);
  else if (!isReminder) setPhase(session, phase, time);
}

/**
 * Posts a hook's payload to the app, and never blocks or fails the agent. The payload holds prompts and file contents, so
 * neither the user's curl settings (-q) nor a proxy may have a say in where it goes. The key's header is read from a file, since
 * other users of the computer can read a command line.
 */
export const hookRelayCommand = (url: string, keyFile: string): string =>
  `curl -q -s --noproxy 127.0.0.1 -m ${RELAY_TIMEOUT_S} -X POST -H "@${keyFile}" -H "${AGENT_HEADER}: $PPID" ` +
  `-H "Content-Type: application/json" --data-binary @- ${url}; exit 0`;

/** Settings that a launched session gets on top of the user's own. */
export function claudeHookSettings(command: string) {
  const entries = [{ matcher: '*', hooks: [{ type: 'command', command }] }];
  return { hooks: Object.fromEntries([...CLAUDE_EVENT_PHASE.keys()].map(event => [event, entries])) };
}
