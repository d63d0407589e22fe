import { asGiven, countOrNothing, push, request, textOrNothing } from './channel.js';

/** Read-only callers may run tools of kind "read" only. */
export type ToolKind = 'read' | 'create' | 'update' | 'comment' | 'delete';

/** What agents can change. Screens load these records again, except test cases, which none shows. */
export const RECORD_KINDS = ['task', 'defect', 'wiki', 'to-do', 'test-case'] as const;

export interface RecordChange {
  kind: (typeof RECORD_KINDS)[number];
  /** A task's id. Without it, any record of this kind on the server may have changed. */
  id?: number | undefined;
}

/** One call of a bridge tool, as it is remembered until the app quits. */
export interface ActivityEntry {
  /** ISO time, UTC. */
  at: string;
  /** An MCP connection, the REST API, or the app's own window. */
  via: 'mcp' | 'api' | 'app';
  tool: string;
  kind: ToolKind;
  /** "chat" is the Home chat; any other agent or script is "agent". */
  origin: 'chat' | 'agent' | 'app';
  /** The server on which it ran; "both" for merged answers. Missing for a call that reached none, and for the preview's tools. */
  source?: 'qd' | 'v4' | 'both';
  taskId?: number;
  /** The record that the call returned, if it looks like a task. */
  item?: { id: number; key: string; title: string };
  /** What each write of the call has changed, or may have. Missing for a call that wrote nothing. */
  changed?: RecordChange[];
  ok: boolean;
  /** One line for people. */
  summary: string;
}

/** Where the bridge listens. Its token never reaches the page. */
export interface BridgeAddresses {
  mcpUrl: string;
  apiUrl: string;
}

/** A task that the user hands on: the input of the tool create_handoff. */
export interface HandoffInput {
  task_id: string;
  source?: string;
  state: string;
  to_user?: string;
  summary: string;
  next_step?: string;
  open_questions?: string;
  branch?: string;
  pull_request?: string;
  due_date?: string;
}

export interface CreateHandoffResult {
  id: number;
  key: string;
  title: string;
  /** The task's handoff page in the wiki. */
  page_id: number;
  from: string;
  state: string;
  to: string | null;
  action_item_id: number | null;
  closed_handoffs: number;
  source: string;
}

export const bridge = {
  /** Oldest first; of one task and one server, when they are given. */
  agentActivity: request('bridge:activity', countOrNothing, textOrNothing).as<
    (taskId?: number, source?: string) => ActivityEntry[]
  >(),
  onAgentActivity: push('bridge:activity-added').of<ActivityEntry>(),
  /** Null while the bridge does not listen. */
  bridgeInfo: request('bridge:info').as<() => BridgeAddresses | null>(),
};

export const handoff = {
  create: request('handoff:create', asGiven).as<(input: HandoffInput) => CreateHandoffResult>(),
};
