// Reads the events of Claude Code's hooks. Only these tell when it asks for a permission: its transcript does not.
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

/** Null if the event says nothing about the phase. */
export function phaseForClaudeHook(
  payload: unknown,
  session: Pick<AgentSession, 'askedBy' | 'phase' | 'status' | 'agentPid'>,
): Phase | null {
  const { hook_event_name: event, source, background_tasks: tasks, agent_id: subagent } = recordOf(payload);
  // A subagent may end silently after the user has refused its request. Otherwise, its end says nothing about the session.
  if (event === 'SubagentStop' && !session.askedBy.includes(textOf(subagent))) return null;
  // An automatic compaction starts the session again in the middle of a turn. When a working session is forked, older versions
  // report a start of that session, and not of the fork. An agent without a process may have been killed in its turn, long ago.
  const isAtWork = isMidTurn(session) && (session.agentPid !== null || session.status !== 'idle');
  if (event === 'SessionStart' && (source === 'compact' || (source === 'resume' && isAtWork))) return null;
  // Another "Stop" follows when the agents in the background have ended.
  if (event === 'Stop' && listOf(tasks).some(isAgentAtWork)) return 'working';
  // An agent that ends in the middle of its turn, as when the app quits, has not finished its work.
  if (event === 'SessionEnd' && isMidTurn(session)) return 'idle';
  return CLAUDE_EVENT_PHASE.get(textOf(event)) ?? null;
}

/** Claude Code reports the end of a background task to the main agent in a message that looks like the user's. */
const TASK_HAS_ENDED = /^<task-notification>\s*<task-id>([^<]+)/;

export function applyHookPhase(session: AgentSession, phase: Phase, payload: unknown, time: number): void {
  const { hook_event_name: event, agent_id: subagent, prompt } = recordOf(payload);
  if (event === 'SessionEnd') session.agentPid = null;
  const endedTask = TASK_HAS_ENDED.exec(textOf(prompt))?.[1];
  // A user who writes to the agent has usually answered its questions. If one is still open, the agent repeats it.
  const isFromUser = event === 'UserPromptSubmit' && !endedTask;
  /** It may arrive after the user's answer. */
  const isReminder = event === 'Notification' && session.phase === 'needs_attention';
  if (event === 'PermissionRequest') askUser(session, textOf(subagent), time);
  else if (phase === 'working' && !isFromUser) workOn(session, endedTask ?? textOf(subagent), time);
  else if (!isReminder) setPhase(session, phase, time);
}

/**
 * Sends an event to the app, without ever blocking the agent or making it fail. The event contains prompts and file contents, so
 * neither the user's curl settings (-q) nor a proxy may redirect it. The header with the key is in a file, since other users of
 * the computer can read command lines.
 */
export const hookRelayCommand = (url: string, keyFile: string): string =>
  `curl -q -s --noproxy 127.0.0.1 -m ${RELAY_TIMEOUT_S} -X POST -H "@${keyFile}" -H "${AGENT_HEADER}: $PPID" ` +
  `-H "Content-Type: application/json" --data-binary @- ${url}; exit 0`;

/** Claude Code's settings for a session that the app starts, in addition to the user's own. */
export function claudeHookSettings(command: string) {
  const entries = [{ matcher: '*', hooks: [{ type: 'command', command }] }];
  return { hooks: Object.fromEntries([...CLAUDE_EVENT_PHASE.keys()].map(event => [event, entries])) };
}
