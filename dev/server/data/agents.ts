import { Table } from '../core/table.js';
import type { AgentProfile, BoardSession, Id, Iso, Purpose, SessionStatus } from '../records.js';

/** An agent that tasks can be given to. */
export interface Profile extends Omit<AgentProfile, 'can_edit'> {
  /** Who added it; null for a built-in one. */
  user_id: Id | null;
}

/** One session of an agent tool, as its owner's machine reports it. */
export interface AgentSession extends Omit<BoardSession, 'purpose' | 'ended_at' | 'cost_usd' | 'agent_identity_id'> {
  cost_usd: number | null;
  /** For a subagent, its topmost session. That session's task and project also apply to the subagent. */
  parent_id: Id | null;
  task_id: Id | null;
  /** If there is a task, this is the task's project. */
  project_id: Id | null;
  spinoff_id: Id | null;
  /** The number of the last change of status. */
  seq: number;
  created: Iso;
}

export const blankSession = (created: Iso) => ({
  cli_version: null,
  model: null,
  provider: null,
  status: 'idle' as const,
  status_reason: null,
  orchestrator: 'terminal',
  source: 'observe',
  branch: null,
  repo_name: null,
  started_at: null,
  last_event_at: null,
  active_seconds: 0,
  tokens_input: 0,
  tokens_output: 0,
  tokens_cache_read: 0,
  tokens_cache_write: 0,
  cost_usd: null,
  cost_source: null,
  parent_id: null,
  task_id: null,
  project_id: null,
  spinoff_id: null,
  seq: 0,
  created,
});

/** A further agent that somebody started from a task. */
export interface StoredSpinoff {
  id: Id;
  uuid: string;
  task_id: Id;
  purpose: Purpose;
  agent_profile_id: Id | null;
  cli: string;
  model: string | null;
  instructions: string | null;
  from_session_id: Id | null;
  user_id: Id;
  created: Iso;
}

/** In the order of the board's lanes: the most urgent first. */
export const SESSION_STATUSES: SessionStatus[] = ['needs_attention', 'error', 'working', 'idle', 'done'];

const builtIn = { kind: 'agent', model: null, instructions: null, is_active: true, is_builtin: true, user_id: null };

export const startAgents = () => ({
  profiles: new Table<Profile>('Agent', [
    { ...builtIn, id: 1, name: 'Claude Code', cli: 'claude' },
    { ...builtIn, id: 2, name: 'Codex', cli: 'codex' },
    { ...builtIn, id: 3, name: 'QA Agent', cli: 'claude', kind: 'qa_agent' },
    {
      ...builtIn,
      id: 4,
      name: 'Test writer',
      cli: 'claude',
      model: 'claude-sonnet-5-5',
      instructions: 'Write tests for the change of the task. Leave the code itself alone.',
      is_builtin: false,
      user_id: 8,
    },
  ]),
  agentSessions: new Table<AgentSession>('Session'),
  spinoffs: new Table<StoredSpinoff>('Spin-off'),
  /** Somebody's agents, one for each tool. */
  agentIdentities: new Table<{ id: Id; user_id: Id; cli: string }>('Agent'),
});
