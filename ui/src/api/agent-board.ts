// The desktop server's records of agents, also of those that work on tasks of v4 production.
import { SOURCE_DESKTOP } from '#contract/data.js';
import { readBoard } from './agent-board-reader.js';
import type {
  AgentBoardSnapshot,
  AgentProfile,
  AgentProfileInput,
  AgentProfileLimits,
  BoardScope,
  ResolvedWorkItem,
  Spinoff,
  SpinoffRequest,
  TaskAgentThread,
} from './agent-board-records.js';
import {
  readAgentProfile,
  readLimits,
  readSpinoff,
  readTaskAgent,
  readThread,
  readThreadSummary,
} from './agent-thread-readers.js';
import { keyed, list, orNull, type Reader } from './readers.js';
import { apiGet, dueRecord, requestApi } from './request.js';
import { readResolvedItems, readWorkItem } from './work-item-readers.js';

const BASE = '/agent-board/api';
const ask = <T>(path: string, query?: object) => apiGet<T>(BASE + path, SOURCE_DESKTOP, { ...query });
const send = <T>(method: string, path: string, body?: object) =>
  requestApi<T>({ method, path: BASE + path, source: SOURCE_DESKTOP, ...(body && { body }) });
const profilePath = (id: number) => `/agent-profiles/${encodeURIComponent(id)}`;
/** A task by its key, number or uniq id. */
const taskPath = (ref: string, rest: string) => `/tasks/${encodeURIComponent(ref)}/${rest}`;

export const fetchBoard = async (project: string, days = 14, scope: BoardScope = 'all'): Promise<AgentBoardSnapshot> =>
  readBoard(dueRecord(await ask('/board', { project, scope, days })));

export async function fetchAgentProfiles(): Promise<{ profiles: AgentProfile[]; limits: AgentProfileLimits }> {
  const { profiles, limits } = dueRecord(await ask('/agent-profiles'));
  return { profiles: list(readAgentProfile)(profiles), limits: readLimits(limits) };
}
export const createAgentProfile = (body: AgentProfileInput) => send<AgentProfile>('POST', '/agent-profiles', body);
export const updateAgentProfile = (id: number, body: AgentProfileInput) => send<AgentProfile>('PATCH', profilePath(id), body);
export const deleteAgentProfile = (id: number) => send<unknown>('DELETE', profilePath(id));

export const fetchTaskAgent = (ref: string) => ask(taskPath(ref, 'agent')).then(orNull(readAgentProfile));
/** Null takes the agent away. */
export const setTaskAgent = (ref: string, profileId: number | null) =>
  send('PUT', taskPath(ref, 'agent'), { agent_profile_id: profileId }).then(orNull(readAgentProfile));

const byTask =
  <T>(path: string, read: Reader<T>) =>
  async (ids: readonly number[]): Promise<Record<string, T>> => {
    const answer = await ask(path, { ids: ids.join(',') });
    return keyed(read)(Array.isArray(answer) ? answer : dueRecord(answer)); // a list when there are none
  };
// At most 200 tasks at once; the answers are by task id.
export const fetchTaskAgents = byTask('/task-agents', orNull(readTaskAgent));
export const fetchTaskQaAgents = byTask('/task-qa-agents', orNull(readTaskAgent));
export const fetchTaskAgentRights = byTask('/task-agent-rights', value => value === true);

export const fetchTaskThread = async (ref: string): Promise<TaskAgentThread> =>
  readThread(dueRecord(await ask(taskPath(ref, 'thread'))));
export const createSpinoffs = async (ref: string, body: SpinoffRequest): Promise<Spinoff> =>
  readSpinoff(dueRecord(await send('POST', taskPath(ref, 'spinoffs'), body)));
/** Of all projects without `project`. */
export const fetchThreads = (query: { project?: string | undefined; days: number; q?: string | undefined }) =>
  ask('/threads', query).then(list(readThreadSummary));

export const searchWorkItems = (query: { q: string; project?: string | undefined; kind?: string | undefined }) =>
  ask('/work-items/search', query).then(list(readWorkItem));
/** By reference: task keys and uniq ids. Unknown ones are missing. */
export const resolveWorkItems = async (refs: readonly string[]): Promise<Record<string, ResolvedWorkItem>> =>
  refs.length ? ask('/work-items/resolve', { refs: refs.join(',') }).then(readResolvedItems) : {};

/** `sessionId` may be the server's number or the session's uuid. */
export const linkSession = (sessionId: number | string, taskRef: string) =>
  send<unknown>('POST', `/sessions/${encodeURIComponent(sessionId)}/link`, { task_ref: taskRef });
