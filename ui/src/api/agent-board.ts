// The desktop server's records of agents, including those that work on tasks of v4 production.
import { SOURCE_DESKTOP } from '#contract/data.js';
import { taskKeyOf } from '#contract/task.js';
import { searchForm } from '#contract/text.js';
import {
  readAgentProfile,
  readBoard,
  readLimits,
  readResolvedItem,
  readSpinoff,
  readTaskAgent,
  readThread,
  readThreadSummary,
  readWorkItem,
  type AgentBoardSnapshot,
  type AgentProfile,
  type AgentProfileInput,
  type AgentProfileLimits,
  type BoardScope,
  type ResolvedWorkItem,
  type Spinoff,
  type SpinoffRequest,
  type TaskAgentThread,
} from './agent-board-records.js';
import type { ProjectSummary } from './projects.js';
import { keyed, list, orNull, type Reader } from './readers.js';
import { ApiError, apiGet, apiList, apiRecord, requireRecord, requestApi } from './request.js';

const BASE = '/agent-board/api';
const ask = (path: string, query?: object) => apiGet(BASE + path, SOURCE_DESKTOP, { ...query });
const askRecord = (path: string, query?: Record<string, unknown>) => apiRecord(BASE + path, SOURCE_DESKTOP, query);
const send = (method: string, path: string, body?: object) =>
  requestApi({ method, path: BASE + path, source: SOURCE_DESKTOP, ...(body && { body }) });
const profilePath = (id: number) => `/agent-profiles/${encodeURIComponent(id)}`;
/** `ref` is the task's key, number or uniq id. */
const taskPath = (ref: string, rest: string) => `/tasks/${encodeURIComponent(ref)}/${rest}`;

export const fetchBoard = async (project: string, days = 14, scope: BoardScope = 'all'): Promise<AgentBoardSnapshot> =>
  readBoard(await askRecord('/board', { project, scope, days }));

export async function fetchAgentProfiles(): Promise<{ profiles: AgentProfile[]; limits: AgentProfileLimits }> {
  const { profiles, limits } = await askRecord('/agent-profiles');
  // If this were taken for an empty list, agents would start without their instructions.
  if (!Array.isArray(profiles)) throw new ApiError('The server sent no list of agents.', 200);
  return { profiles: list(readAgentProfile)(profiles), limits: readLimits(limits) };
}
export const createAgentProfile = (body: AgentProfileInput) => send('POST', '/agent-profiles', body);
export const updateAgentProfile = (id: number, body: AgentProfileInput) => send('PATCH', profilePath(id), body);
export const deleteAgentProfile = (id: number) => send('DELETE', profilePath(id));

export const fetchTaskAgent = (ref: string) => ask(taskPath(ref, 'agent')).then(orNull(readAgentProfile));
/** Null removes the agent. */
export const setTaskAgent = (ref: string, profileId: number | null) =>
  send('PUT', taskPath(ref, 'agent'), { agent_profile_id: profileId }).then(orNull(readAgentProfile));

const byTask =
  <T>(path: string, read: Reader<T>) =>
  async (ids: readonly number[]): Promise<Record<string, T>> => {
    const answer = await ask(path, { ids: ids.join(',') });
    return keyed(read)(Array.isArray(answer) ? answer : requireRecord(answer)); // an empty result is a list
  };
// Takes at most 200 tasks. The result is by task id.
export const fetchTaskAgents = byTask('/task-agents', orNull(readTaskAgent));
export const fetchTaskQaAgents = byTask('/task-qa-agents', orNull(readTaskAgent));
export const fetchTaskAgentRights = byTask('/task-agent-rights', value => value === true);

export const fetchTaskThread = async (ref: string): Promise<TaskAgentThread> =>
  readThread(await askRecord(taskPath(ref, 'thread')));
export const createSpinoffs = async (ref: string, body: SpinoffRequest): Promise<Spinoff> =>
  readSpinoff(requireRecord(await send('POST', taskPath(ref, 'spinoffs'), body)));
/** Without `project`, returns the threads of all projects. */
export const fetchThreads = (query: { project?: string | undefined; days: number; q?: string | undefined }) =>
  apiList(`${BASE}/threads`, SOURCE_DESKTOP, readThreadSummary, query);

export const searchWorkItems = (query: { q: string; project?: string | undefined; kind?: string | undefined }) =>
  apiList(`${BASE}/work-items/search`, SOURCE_DESKTOP, readWorkItem, query);

/**
 * Finds a project's task by its number: "12", "#12", "ALP-12" or "alp 12". The search by title knows no numbers, and v4 production
 * has no other search.
 */
export async function findByNumber(typed: string, { uniqId, shortName, source }: ProjectSummary) {
  const text = searchForm(typed);
  const name = searchForm(shortName);
  const [, digits] = /^[\s#-]*(\d+)\s*$/.exec(text.startsWith(name) ? text.slice(name.length) : text) ?? [];
  if (!digits || source !== SOURCE_DESKTOP) return [];
  const case_no = Number(digits);
  const key = taskKeyOf({ case_no, project: { short_name: shortName } });
  const found = await searchWorkItems({ q: key, project: uniqId });
  return found.filter(item => item.key === key).map(item => ({ ...item, case_no }));
}

/** An address can contain some hundred references. */
const REFS_AT_ONCE = 100;
/** The result is by reference: a task's key or uniq id. Unknown ones are missing. */
export async function resolveWorkItems(refs: readonly string[]): Promise<Record<string, ResolvedWorkItem>> {
  if (refs.length === 0) return {};
  const [first, rest] = await Promise.all([
    ask('/work-items/resolve', { refs: refs.slice(0, REFS_AT_ONCE).join(',') }),
    resolveWorkItems(refs.slice(REFS_AT_ONCE)),
  ]);
  return { ...keyed(readResolvedItem)(first), ...rest };
}

/** `sessionId` may be the server's id or the session's uuid. */
export const linkSession = (sessionId: number | string, taskRef: string) =>
  send('POST', `/sessions/${encodeURIComponent(sessionId)}/link`, { task_ref: taskRef });
