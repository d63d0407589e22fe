// How a task's thread and the agent profiles are read from the server's answers.
import type { SessionStatus } from '#contract/agents.js';
import { numberOf, textOf } from '#contract/values.js';
import type {
  AgentProfile,
  AgentProfileLimits,
  Spinoff,
  TaskAgent,
  TaskAgentThread,
  TaskThreadSummary,
  ThreadSession,
} from './agent-board-records.js';
import { anyText, flagOf, integer, list, orNull, record, textOrNull } from './readers.js';

export const readAgentProfile = record<AgentProfile>({
  id: integer,
  name: anyText,
  cli: textOrNull,
  kind: textOf,
  model: textOrNull,
  instructions: textOrNull,
  is_active: flagOf,
  is_builtin: flagOf,
  can_edit: flagOf,
});

export const readTaskAgent = record<TaskAgent>({
  id: integer,
  name: anyText,
  cli: textOrNull,
  kind: textOf,
  // A missing or null `assigned` counts as true: `{ id: '5', name: 'Coder' }` is read as assigned.
  // An explicit false is not replaced, as `??` only steps in for null and undefined.
  assigned: value => flagOf(value ?? true),
});

export const readLimits = record<AgentProfileLimits>({
  // Each limit has its own fallback, so an answer that lacks one of them still keeps the others.
  name_max: value => numberOf(value) ?? 100,
  model_max: value => numberOf(value) ?? 100,
  instructions_max: value => numberOf(value) ?? 4000,
  clis: list(textOf),
});

/**
 * Shared by `readThread` and `createSpinoffs`, so a new spinoff has the same form as one in a
 * loaded thread.
 */
export const readSpinoff = record<Spinoff>({
  id: integer,
  uuid: textOf,
  purpose: textOf,
  cli: textOf,
  model: textOrNull,
  created: textOf,
  created_by_name: anyText,
  session_ids: list(integer),
});

const readThreadSession = record<ThreadSession>({
  id: integer,
  uuid: textOf,
  cli: textOf,
  model: textOrNull,
  user_name: anyText,
  // The cast checks nothing. A status that `SessionStatus` does not list passes through unchanged,
  // so code that chooses by status needs a case for unknown ones.
  status: value => textOf(value) as SessionStatus,
  started_at: textOrNull,
  last_event_at: textOrNull,
  active_seconds: integer,
  tokens: integer,
  branch: textOrNull,
  subagent_count: integer,
  spinoff_id: numberOf,
  child_task_key: textOrNull,
});

export const readThread = record<Required<TaskAgentThread>>({
  assigned_agent: orNull(readAgentProfile),
  // An answer without this field allows assigning; only a value that is sent can forbid it.
  can_assign_agent: value => flagOf(value ?? true),
  sessions: list(readThreadSession),
  spinoffs: list(readSpinoff),
});

export const readThreadSummary = record<TaskThreadSummary>({
  task: record({ id: integer, key: anyText, title: anyText, project_name: anyText }),
  session_count: integer,
  spinoff_count: integer,
  active_seconds: integer,
  tokens: integer,
  last_event_at: textOrNull,
});
