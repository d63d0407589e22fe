// How a project's board of agent sessions is read from the server's answer.
import type { SessionStatus } from '#contract/agents.js';
import { numberOf, recordOf, textOf } from '#contract/values.js';
import type { AgentBoardSnapshot, BoardSession, BoardTask, ItemRef } from './agent-board-records.js';
import { anyText, integer, keyed, list, record, textOrNull } from './readers.js';

/** A status that this version does not know is kept: the screens show it as idle. */
const readStatus = (value: unknown) => textOf(value) as SessionStatus;

const readSession = record<BoardSession>({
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
  cost_usd: value => numberOf(value) ?? 0,
  cost_source: textOrNull,
  agent_identity_id: numberOf,
});

const itemFields = { id: integer, key: anyText, title: anyText };
const readItem = record<ItemRef>(itemFields);
const readTask = record<BoardTask>({ ...itemFields, case_no: integer, epic_id: numberOf, parent_task_id: numberOf });

/** They come by user id, or as a list from older servers. */
const readUsers = (value: unknown) =>
  Object.entries(keyed(recordOf)(value)).map(([key, { id, name }]) => ({ id: integer(id ?? key), name: anyText(name) }));

export const readBoard = record<AgentBoardSnapshot>({
  project: record({ name: anyText, short_name: anyText }),
  viewer_user_id: numberOf,
  users: readUsers,
  agents: list(record({ id: integer, display_name: anyText, owner: record({ name: anyText }) })),
  lanes: list(readStatus),
  cards: list(record({ task: readTask, lane: readStatus, sessions: list(readSession) })),
  project_sessions: list(readSession),
  unlinked: list(readSession),
  epics: list(readItem),
  stories: list(readItem),
  totals: recordOf,
});
