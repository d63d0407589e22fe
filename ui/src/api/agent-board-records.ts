// What the desktop server keeps about agents. Times are ISO texts.
import type { SessionStatus } from '#contract/agents.js';

export interface AgentProfile {
  id: number;
  name: string;
  /** The agent tool it runs. */
  cli: string | null;
  kind: string;
  model: string | null;
  instructions: string | null;
  is_active: boolean;
  is_builtin: boolean;
  can_edit: boolean;
}
/** In characters, and the tools that a profile may run. */
export interface AgentProfileLimits {
  name_max: number;
  model_max: number;
  instructions_max: number;
  clis: string[];
}
export interface AgentProfileInput {
  name?: string;
  cli?: string | null;
  model: string | null;
  instructions: string | null;
}

/** The agent beside a task: assigned to it, or only the last that worked on it. */
export interface TaskAgent {
  id: number;
  name: string;
  cli: string | null;
  kind: string;
  assigned: boolean;
}

export interface ItemRef {
  id: number;
  key: string;
  title: string;
}

export interface BoardTask extends ItemRef {
  case_no: number;
  epic_id: number | null;
  /** The story that it belongs to. */
  parent_task_id: number | null;
}

/** A session as its machine uploaded it; `uuid` is the same on both sides. */
export interface BoardSession {
  id: number;
  uuid: string;
  user_id: number;
  cli: string;
  cli_version: string | null;
  model: string | null;
  provider: string | null;
  status: SessionStatus;
  status_reason: string | null;
  purpose: string | null;
  orchestrator: string;
  source: string;
  branch: string | null;
  repo_name: string | null;
  started_at: string | null;
  ended_at: string | null;
  last_event_at: string | null;
  active_seconds: number;
  tokens_input: number;
  tokens_output: number;
  tokens_cache_read: number;
  tokens_cache_write: number;
  /** In dollars. */
  cost_usd: number;
  cost_source: string | null;
  agent_identity_id: number | null;
}

/** One person's agents of one tool. */
export interface AgentIdentity {
  id: number;
  display_name: string;
  owner: { name: string };
}

export interface AgentBoardSnapshot {
  project: { name: string; short_name: string };
  viewer_user_id: number | null;
  users: { id: number; name: string }[];
  agents: AgentIdentity[];
  /** In the order of the board. */
  lanes: SessionStatus[];
  cards: { task: BoardTask; lane: SessionStatus; sessions: BoardSession[] }[];
  /** In a folder of the project, without a task. */
  project_sessions: BoardSession[];
  /** The viewer's own, in a folder of no project. */
  unlinked: BoardSession[];
  epics: ItemRef[];
  stories: ItemRef[];
  /** Whatever sums the server adds, by name. */
  totals: Record<string, unknown>;
}
export type BoardScope = 'all' | 'mine';

export interface Spinoff {
  id: number;
  /** A session that is started with it names it to the server, which links the session to the task. */
  uuid: string;
  purpose: string;
  cli: string;
  model: string | null;
  created: string;
  created_by_name: string;
  session_ids: number[];
}
export interface SpinoffRequest {
  purpose: string;
  agent_profile_id: number;
  /** Empty when the profile has none. */
  cli: string;
  model: string | null;
  instructions: string | null;
  from_session_id: number | null;
}

export interface ThreadSession {
  id: number;
  uuid: string;
  cli: string;
  model: string | null;
  user_name: string;
  status: SessionStatus;
  started_at: string | null;
  last_event_at: string | null;
  active_seconds: number;
  tokens: number;
  branch: string | null;
  subagent_count: number;
  spinoff_id: number | null;
  child_task_key: string | null;
}
/** All that agents did on one task. */
export interface TaskAgentThread {
  assigned_agent: AgentProfile | null;
  /** Missing means yes. */
  can_assign_agent?: boolean;
  sessions: ThreadSession[];
  spinoffs: Spinoff[];
}
export interface TaskThreadSummary {
  task: ItemRef & { project_name: string };
  session_count: number;
  spinoff_count: number;
  active_seconds: number;
  tokens: number;
  last_event_at: string | null;
}

export interface WorkItem extends ItemRef {
  uniq_id: string;
  type_short_name: string;
  project_name: string;
}
export interface ResolvedWorkItem {
  key: string;
  title: string;
  project_name: string;
  project_uniq_id: string;
  epic: ItemRef | null;
  story: ItemRef | null;
}
