// The records that the project servers send and accept, with the field names that callers see.

export type Id = number; // numeric; the same numbers occur on both servers
export type Uid = string; // unique id: letters, digits, hyphens, never digits only; not shared by the servers
export type Day = string; // "2026-05-10"
export type Stamp = string; // "2026-05-10 08:30:00", always UTC
export type Iso = string; // "2026-05-10T08:30:00.000Z"
export type Html = string;
export type Hex = string; // six hex digits without "#"
export type Bit = 0 | 1;
export type Master = 1 | 2 | 3; // status master: 1 to do, 2 in progress, 3 done
export type Groups<T> = { [group: string]: T };

// --- Projects and people

export interface ProjectSummary {
  uniqId: Uid;
  name: string;
  shortName: string;
}

export interface ProjectRow {
  id: Id;
  uniqId: Uid;
  name: string;
  shortName: string;
  description: string;
  status: 1 | 2 | 3 | 4;
  isActive: Bit;
  userId: Id; // the owner
  startDateIso: Day | null;
  endDateIso: Day | null;
  progressPct: number;
  totalTasks: number;
  totalUsers: number;
  role: string;
}

export interface ProjectCharter {
  project: Omit<ProjectRow, 'startDateIso' | 'endDateIso'> & {
    startDate: Day | null;
    endDate: Day | null;
    closedTasks: number;
    methodologyName: string;
  };
  team: { id: Id; name: string; firstName: string; lastName: string; role: string }[];
}

export interface ContextEntry {
  id: Id;
  title: string;
  body: string;
  project_id: Id | null; // null: the whole company
  is_active: boolean;
}

/** The signed-in person; both spellings of the name. */
export interface Profile {
  firstName: string;
  lastName: string;
  name: string; // the first name alone
  last_name: string;
  email: string;
  theme_color: string | null; // "#2563eb"
  timezoneId: number;
  language: string;
  timeFormat: string;
}

export interface User {
  id: Id;
  uniq_id: Uid;
  name: string;
  last_name: string;
  short_name: string;
  email: string;
  role: string;
  role_id: Id;
  is_active: boolean;
  is_client: Bit;
}

export interface Member {
  user_id: Id;
  name: string;
  raw_name: string;
  short_name: string;
  photo: string | null;
}

// --- Tasks

export interface TaskRow {
  id: Id;
  uniq_id: Uid;
  case_no: number;
  title: string;
  project_id: Id;
  type_id: Id;
  type_short_name: string;
  type_name: string;
  custom_status_id: Id;
  status_name: string;
  status_master_id: Master;
  legend: Master; // 3 = closed
  priority: 0 | 1 | 2;
  assign_to: Id | null;
  milestone_id: Id | null; // the sprint; null = backlog
  epic_id: Id | null;
  feature_id: Id | null;
  parent_task_id: Id | null;
  start_date: Day | null;
  due_date: Day | null;
  estimated_hours: number; // SECONDS, despite the name
  story_point: number;
  comment_count: number;
  last_updated_at: Stamp;
}

export interface TaskDetail extends TaskRow {
  project: { id: Id; uniq_id: Uid; name: string; short_name: string }; // the short name may be ""
  message: Html; // the description
  parent: { id: Id; case_no: number; title: string } | null;
  subtasks: { id: Id; case_no: number; title: string; status_name: string; legend: Master }[];
  dependencies: Dependency[];
  taskLinks: TaskLink[];
  checklist?: Checklist; // missing when the task has none
  comments: Comment[]; // oldest first
  activities: { id: Id; user_name: string; user_last_name: string; user_photo: string | null; action: string; at: Iso }[];
  files: TaskFile[];
  filesTotal: number;
  labels: { id: Id; name: string }[];
  team_id: Id | null;
  dt_created: Iso;
}

/** A task that this one waits on. */
export interface Dependency {
  type: 'FS' | 'SS' | 'FF' | 'SF';
  task_id: Id;
  uniq_id: Uid;
  case_no: number;
  title: string;
}

export interface TaskLink {
  id: Id;
  type: string; // a slug such as "related-to"
  task_id: Id;
  uniq_id: Uid;
  case_no: number;
  title: string;
}

export interface Comment {
  id: Id;
  user_id: Id;
  author_name: string;
  author_last_name: string;
  author_photo: string | null;
  body: string; // HTML or Markdown, as it was sent
  dt_created: Iso;
}

export interface TaskFile {
  id: Id;
  name: string;
  file_name: string;
  size?: number;
  size_bytes?: number; // both spellings, same values
  url?: string; // "/scrum/api/tasks/<task>/files/<file>/download" without a query, or an absolute http(s) address
  created: Iso;
  modified: Iso;
  user_id: Id;
  user_name: string;
  uploaded_by: string;
  comment_id: Id | null;
}

export interface Checklist {
  enabled: boolean;
  total: number;
  done: number;
  groups: { id?: Id; name?: string; items: { id: Id; label: string; is_completed: boolean }[] }[];
}

export interface Status {
  id: Id;
  name: string;
  color: Hex;
  status_master_id: Master;
  seq: number;
}

export interface TaskType {
  id: Id;
  name: string;
  short_name: string;
  project_id?: Id; // only on a project's own types
}

export interface Sprint {
  id: Id;
  uniq_id: Uid;
  project_id: Id;
  title: string;
  description: string;
  is_started: Bit;
  start_date: Day | null;
  end_date: Day | null;
  completed_date: Day | null; // set = completed
}

export interface Option {
  value: Id;
  label: string;
  color?: Hex;
}

export interface Backlog {
  tasksByGroup: Groups<TaskRow[]>;
  tasks: []; // stays empty: rows come by group
  countsByGroup: Groups<number>;
  hasMore: Groups<boolean>;
  offsets: Groups<number>;
  grandTotal: number;
  members: Member[];
  types: TaskType[];
  statuses: Status[];
  sprints: Sprint[];
  filterOptions: { status: Option[]; assignee: Option[]; task_type: Option[] };
}

export interface BoardGroups<T> {
  todo: T;
  inProgress: T;
  done: T;
}

export interface SprintBoard {
  statuses: Status[];
  tasksByStatus: Groups<TaskRow[]>; // keyed by status NAME
  milestones: Sprint[];
  members: Member[];
  filterOptions: { assignee: Option[] };
  offsets: BoardGroups<number>;
  hasMore: BoardGroups<boolean>;
}

export interface Todo {
  id: Id;
  label: string;
  is_completed: boolean;
  completed_at: Iso | null;
  created: Iso;
  position: number;
}

// --- Test Lab, time logs, checklists of work items

export interface Defect {
  id: Id;
  defect_no: number;
  title: string;
  severity: string;
  priority: string;
  status: string;
  resolution: string | null;
  project_id: Id;
  case_id: Id | null;
  description: Html;
  steps_to_reproduce: string;
  expected: string;
  actual: string;
  environment: string;
  created: Iso;
}

export interface Scenario {
  id: Id;
  title: string;
  description: string;
  priority: string;
  state: string;
  case_count: number;
}

export interface TestCase {
  id: Id;
  title: string;
  scenario_id: Id | null;
  priority: string;
  type: string;
  state: string;
  description: string;
  preconditions: string;
  expected_result: string;
  steps?: { step: string; expected: string }[]; // detail and save answers only
}

export interface TimeLogRow {
  LogTime: {
    log_id: Id;
    user_id: Id;
    project_id: Id;
    task_id: Id;
    task_date: Day;
    start_time: string;
    end_time: string; // "09:00:00"
    total_hours: number; // SECONDS, as the break
    break_time: number;
    is_billable: Bit;
    description: string;
  };
  user_name: string;
  project_name: string;
  task_name: string; // "<title>||<uniq id>||<case number>"
}

export interface ChecklistState {
  enabled: boolean;
  frameworkGate: unknown; // any JSON or null, passed on to agents
  frameworkGroups: {
    work_item_group_id: Id;
    checklist_group_id: Id | null;
    name: string;
    required: Bit;
    done: number;
    total: number;
    items: { id: Id; label: string; is_checked: Bit }[];
  }[];
}

export interface CatalogueGroup {
  id: Id;
  name: string;
  color: string; // with "#"
  active: boolean;
}

export interface ChecklistFramework {
  enabled: boolean;
  allowCustomGroups: boolean;
  allowSystemGroupRename: boolean;
  enforcement: Groups<unknown>;
  matrix: Groups<Groups<boolean>>; // by work item type; by group id, then type: required?
  groups: CatalogueGroup[];
}

export interface ChecklistTemplate {
  id: Id;
  name: string;
  groupId: Id;
  autoAttach: boolean;
  active: boolean;
}

// --- Agent Board

export interface AgentProfile {
  id: Id;
  name: string;
  cli: string | null;
  kind: string;
  model: string | null;
  instructions: string | null;
  is_active: boolean;
  is_builtin: boolean;
  can_edit: boolean;
}

export interface TaskAgent {
  id: Id;
  name: string;
  cli: string | null;
  kind: string;
  assigned: boolean; // false: worked on it, not assigned
}

export interface BoardSession {
  id: Id;
  uuid: string;
  user_id: Id;
  cli: string;
  cli_version: string | null;
  model: string | null;
  provider: string | null;
  status: SessionStatus;
  status_reason: string | null;
  purpose: Purpose | null;
  orchestrator: string;
  source: string;
  branch: string | null;
  repo_name: string | null;
  started_at: Iso | null;
  ended_at: Iso | null;
  last_event_at: Iso | null;
  active_seconds: number;
  tokens_input: number;
  tokens_output: number;
  tokens_cache_read: number;
  tokens_cache_write: number;
  cost_usd: number | string | null;
  cost_source: string | null;
  agent_identity_id: Id | null;
}

export type SessionStatus = 'working' | 'needs_attention' | 'idle' | 'done' | 'error';
export type Purpose = 'qa' | 'review' | 'fix' | 'custom' | 'work';

export interface ItemRef {
  id: Id;
  key: string;
  title: string;
}

export interface AgentBoard {
  project: { name: string; short_name: string };
  viewer_user_id: Id;
  users: Groups<{ id: Id; name: string }>; // an OBJECT by user id as text, each entry with its id
  agents: { id: Id; display_name: string; owner: { name: string } }[];
  lanes: SessionStatus[];
  cards: {
    task: ItemRef & { case_no: number; epic_id: Id | null; parent_task_id: Id | null };
    lane: SessionStatus;
    sessions: BoardSession[];
  }[];
  project_sessions: BoardSession[];
  unlinked: BoardSession[]; // in the project without a task; the viewer's own without a project
  epics: ItemRef[];
  stories: ItemRef[];
  totals: Groups<number>; // shown as they come: sessions, active_seconds, tokens, cost_usd
}

export interface TaskThread {
  assigned_agent: AgentProfile | null;
  can_assign_agent: boolean;
  sessions: {
    id: Id;
    uuid: string;
    cli: string;
    model: string | null;
    user_name: string;
    status: SessionStatus;
    started_at: Iso | null;
    last_event_at: Iso | null;
    active_seconds: number;
    tokens: number;
    branch: string | null;
    subagent_count: number;
    spinoff_id: Id | null;
    child_task_key: string | null;
  }[];
  spinoffs: Spinoff[];
}

export interface Spinoff {
  id: Id;
  uuid: string;
  purpose: Purpose;
  cli: string;
  model: string | null;
  created: Iso;
  created_by_name: string;
  session_ids: Id[];
}

export interface ThreadSummary {
  task: ItemRef & { project_name: string };
  session_count: number;
  spinoff_count: number;
  active_seconds: number;
  tokens: number;
  last_event_at: Iso | null;
}

export interface WorkItem extends ItemRef {
  uniq_id: Uid;
  type_short_name: string;
  project_name: string;
}

export interface ResolvedItem {
  key: string;
  title: string;
  project_name: string;
  project_uniq_id: Uid;
  epic: ItemRef | null;
  story: ItemRef | null;
}

export interface QueueEntry {
  task: ItemRef & { uniq_id: Uid; project_uniq_id: Uid };
  profile: { id: Id };
}

export interface Usage {
  sessions: number;
  active_seconds: number;
  tokens: number;
}

export interface Period {
  period: string;
  tokens: number;
  sessions: number;
}

export interface AgentReport {
  window_days: number;
  totals: {
    sessions: number;
    subagent_sessions: number;
    users: number;
    active_seconds: number;
    avg_active_seconds: number;
    tokens: { total: number; input: number; output: number; cache_read: number; cache_write: number };
    cost_usd: number;
    tokens_per_session: number;
    tasks: number;
    tokens_per_task: number;
    branches: number;
    tokens_per_branch: number;
  };
  weekly: Period[];
  monthly: Period[];
  daily: Period[]; // 12, 6 and 42 entries, oldest first; "2026-05-04", "2026-05", "2026-05-10"
  by_model: { model: string; provider: string | null; sessions: number; tokens: number; month_tokens: number }[];
  by_user: (Usage & { user_id: Id; name: string })[];
  by_cli: (Usage & { cli: string })[];
  by_epic: (Usage & { task_id: Id; key: string; title: string })[];
  by_story: AgentReport['by_epic'];
  by_branch: (Usage & { branch: string })[];
}

/** What the app uploads; a field without a value is left out. */
export interface SessionUpload {
  uuid: string;
  parent_uuid?: string;
  external_session_id: string;
  task_ref?: string;
  project_ref?: Uid; // task key or task uniq id; project_ref never together with task_ref
  spinoff_ref?: string;
  cli: string;
  cli_version?: string;
  source: 'observe' | 'launch';
  orchestrator: 'terminal' | 'desktop';
  model?: string;
  provider?: string;
  branch?: string;
  worktree_hash?: string;
  status?: SessionStatus;
  seq: number;
  started_at?: Iso;
  last_event_at?: Iso;
  active_seconds: number;
  tokens_input: number;
  tokens_output: number;
  tokens_cache_read: number;
  tokens_cache_write: number;
  cost_usd?: number;
}

export interface StatusEvent {
  session_uuid: string;
  seq: number;
  event_type: 'status_change';
  status: SessionStatus;
  occurred_at: Iso;
  payload: { reason: string };
}

// --- Wiki

export interface Space {
  id: Id;
  name: string;
  description: string;
  project_id: Id | null;
}

export interface WikiDoc {
  id: Id;
  title: string;
  icon: string;
  space_id: Id;
  content: Html;
  content_text: string;
  content_mode: 'doc' | 'html'; // html: a published web page that the app does not show
  pub_state: 'draft' | 'published' | 'obsolete';
  review_state: '' | 'pending' | 'in_review' | 'approved' | 'changes_requested';
  review: { reviewer: string; is_reviewer: boolean; note: string };
  caps: { edit: boolean; comment: boolean };
  modified: Iso; // also the lock value of a save; changes with every change of the page
  editor: string;
  author: string;
  frontmatter: { key: string; value: string }[];
}

export interface WikiLink {
  target_type: 'task' | 'project';
  target_id: Id;
  case_no: number | null;
  title: string;
  url: string;
  closed: boolean;
  type_name: string;
  status: string;
}

export interface LinkedDoc {
  id: Id;
  title: string;
  space_id: Id;
  space: string; // its name
  url: string;
  modified: Iso;
  target_ids: Id[];
}

export interface SearchHit {
  id: Id;
  title: string;
  space_id: Id;
  space: string; // its name
  relevance: number;
}

export interface WikiNode {
  key: string; // of a page "page:<id>"
  type: 'book' | 'folder' | 'page';
  id: Id;
  title: string;
  icon: string;
  has_children: boolean;
  child_count: number;
  flags: { favourite: boolean };
}

export interface WikiComment {
  id: Id;
  author: string;
  created: Iso;
  is_resolved: boolean;
  anchor_text: string;
  body: Html;
  reactions: { emoji: string; count: number; mine: boolean }[];
}

export interface ActionItem {
  id: Id;
  document_id: Id;
  doc_title: string;
  text: string;
  assignee: string;
  assignee_id: Id | null;
  /** Empty without one. */
  due_date: Day;
  is_done: boolean;
}

export interface Revision {
  id: Id;
  revision_no: number;
  title: string;
  author: string;
  note: string;
  created: Iso;
}

export interface ReviewEvent {
  actor: string;
  action: 'submit' | 'approve' | 'request_changes';
  reviewer: string;
  note: string;
  created: Iso;
}

export interface Attachment {
  id: Id;
  file_name: string;
  file_size: number;
  author: string;
  source: 'wiki' | 'dms'; // dms: opened by its url
  url: string;
}

export interface Notice {
  id: Id;
  type: string;
  summary: string;
  actor: string;
  document_id: Id | null;
  is_read: boolean;
  created: Iso;
}
