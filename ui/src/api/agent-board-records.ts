// The desktop server's records about agents, and how each is read from an answer. Times are ISO texts.
import type { SessionStatus } from '#contract/agents.js';
import { numberOf, recordOf, textOf } from '#contract/values.js';
import { anyText, flagOf, integer, keyed, list, orNull, record, textOrNull } from './readers.js';

/** Keeps a status that this version does not know. The screens show it as idle. */
const readStatus = (value: unknown) => textOf(value) as SessionStatus;
const isUnlessDenied = (value: unknown) => flagOf(value ?? true);
const numberOr = (otherwise: number) => (value: unknown) => numberOf(value) ?? otherwise;

export const readAgentProfile = record({
  id: integer,
  name: anyText,
  /** The id of its agent tool. */
  cli: textOrNull,
  kind: textOf,
  model: textOrNull,
  instructions: textOrNull,
  is_active: flagOf,
  is_builtin: flagOf,
  can_edit: flagOf,
});
export type AgentProfile = ReturnType<typeof readAgentProfile>;

/** Lengths in characters, and the tools that a profile may use. */
export const readLimits = record({
  name_max: numberOr(100),
  model_max: numberOr(100),
  instructions_max: numberOr(4000),
  clis: list(textOf),
});
export type AgentProfileLimits = ReturnType<typeof readLimits>;

export interface AgentProfileInput {
  name?: string;
  cli?: string | null;
  model: string | null;
  instructions: string | null;
}

/** The agent that is assigned to a task, or the last one that worked on it. */
export const readTaskAgent = record({ id: integer, name: anyText, cli: textOrNull, kind: textOf, assigned: isUnlessDenied });
export type TaskAgent = ReturnType<typeof readTaskAgent>;

const itemFields = { id: integer, key: anyText, title: anyText };
const readItem = record(itemFields);
/** A task, a story or an epic. */
export type ItemRef = ReturnType<typeof readItem>;

const readBoardTask = record({
  ...itemFields,
  case_no: integer,
  epic_id: numberOf,
  /** The id of its story. */
  parent_task_id: numberOf,
});
export type BoardTask = ReturnType<typeof readBoardTask>;

/** A session as its machine has uploaded it. `uuid` is the same on this machine and on the server. */
const readBoardSession = record({
  id: integer,
  uuid: textOf,
  user_id: integer,
  cli: textOf,
  cli_version: textOrNull,
  model: textOrNull,
  provider: textOrNull,
  status: readStatus,
  status_reason: textOrNull,
  purpose: textOrNull,
  orchestrator: textOf,
  source: textOf,
  branch: textOrNull,
  repo_name: textOrNull,
  started_at: textOrNull,
  ended_at: textOrNull,
  last_event_at: textOrNull,
  active_seconds: integer,
  tokens_input: integer,
  tokens_output: integer,
  tokens_cache_read: integer,
  tokens_cache_write: integer,
  /** In dollars. */
  cost_usd: numberOr(0),
  cost_source: textOrNull,
  agent_identity_id: numberOf,
});
export type BoardSession = ReturnType<typeof readBoardSession>;

/** The agents of one person with the same tool. */
const readIdentity = record({ id: integer, display_name: anyText, owner: record({ name: anyText }) });
export type AgentIdentity = ReturnType<typeof readIdentity>;

/** The server sends users by their id, or as a list in older versions. */
const readUsers = (value: unknown) =>
  Object.entries(keyed(recordOf)(value)).map(([key, { id, name }]) => ({ id: integer(id ?? key), name: anyText(name) }));

export const readBoard = record({
  project: record({ name: anyText, short_name: anyText }),
  viewer_user_id: numberOf,
  users: readUsers,
  agents: list(readIdentity),
  /** In the order of the board's columns. */
  lanes: list(readStatus),
  cards: list(record({ task: readBoardTask, lane: readStatus, sessions: list(readBoardSession) })),
  /** Sessions in a folder of the project, but without a task. */
  project_sessions: list(readBoardSession),
  /** The user's own sessions outside the folders of projects. */
  unlinked: list(readBoardSession),
  epics: list(readItem),
  stories: list(readItem),
  /** The server's totals, by name. */
  totals: recordOf,
});
export type AgentBoardSnapshot = ReturnType<typeof readBoard>;
export type BoardScope = 'all' | 'mine';

export const readSpinoff = record({
  id: integer,
  /** An agent that is started with this id sends it to the server, which links its session to the task. */
  uuid: textOf,
  purpose: textOf,
  cli: textOf,
  model: textOrNull,
  created: textOf,
  created_by_name: anyText,
  session_ids: list(integer),
});
export type Spinoff = ReturnType<typeof readSpinoff>;

export interface SpinoffRequest {
  purpose: string;
  agent_profile_id: number;
  /** Empty if the profile has none. */
  cli: string;
  model: string | null;
  instructions: string | null;
  from_session_id: number | null;
}

const readThreadSession = record({
  id: integer,
  uuid: textOf,
  cli: textOf,
  model: textOrNull,
  user_name: anyText,
  status: readStatus,
  started_at: textOrNull,
  last_event_at: textOrNull,
  active_seconds: integer,
  tokens: integer,
  branch: textOrNull,
  subagent_count: integer,
  spinoff_id: numberOf,
  child_task_key: textOrNull,
});
export type ThreadSession = ReturnType<typeof readThreadSession>;

/** Everything that agents have done on one task. */
export const readThread = record({
  assigned_agent: orNull(readAgentProfile),
  can_assign_agent: isUnlessDenied,
  sessions: list(readThreadSession),
  spinoffs: list(readSpinoff),
});
export type TaskAgentThread = ReturnType<typeof readThread>;

export const readThreadSummary = record({
  task: record({ ...itemFields, project_name: anyText }),
  session_count: integer,
  spinoff_count: integer,
  active_seconds: integer,
  tokens: integer,
  last_event_at: textOrNull,
});
export type TaskThreadSummary = ReturnType<typeof readThreadSummary>;

export const readWorkItem = record({ ...itemFields, uniq_id: anyText, type_short_name: textOf, project_name: anyText });
export type WorkItem = ReturnType<typeof readWorkItem>;

export const readResolvedItem = record({
  key: anyText,
  title: anyText,
  project_name: anyText,
  project_uniq_id: anyText,
  epic: orNull(readItem),
  story: orNull(readItem),
});
export type ResolvedWorkItem = ReturnType<typeof readResolvedItem>;
