// A project server as the tools see it: it returns data, or fails with a sentence on which an agent can act.
import { listProblem, listProjects, refusalOf } from '../../contract/answers.js';
import type { ApiRequest, ApiResult } from '../../contract/data.js';
import { isRecord, recordOf } from '../../contract/values.js';
import { createKeyedQueue, type KeyedQueue } from '../../contract/keyed-queue.js';
import type { ProjectRow, TaskDetail } from './records.js';

export type ServerRequest = Omit<ApiRequest, 'source'>;

/** What an agent knows of a text: what it has been given, or has written itself. */
export interface KnownText {
  /** Of the whole text. There are two while it is not certain whether a change was saved. */
  hashes: string[];
  /** The length of the end that was cut off when the agent last read it. */
  unread: number;
  /** Whether the agent has once had all of it. */
  isWhole: boolean;
  /** Whether the agent has only written over it, and so has not seen its pictures. */
  isUnseen?: boolean;
}

export interface ToolClient {
  /**
   * For endpoints that answer {success, data, error}: returns `data`, a record. Only after a change may it be missing, and is
   * then empty.
   */
  api<T>(request: ServerRequest): Promise<T>;
  /** Like `api`, for a list. Null counts as an empty list. */
  list<T>(request: ServerRequest): Promise<T[]>;
  /** Like `api`, for calls that may have no result. Returns whatever is in `data`. */
  call<T = unknown>(request: ServerRequest): Promise<T | null>;
  /** For Test Lab, time logs and the wiki, which answer {success, ...fields}: returns the whole answer. */
  lab<T>(request: ServerRequest): Promise<T>;
  taskId(ref: unknown): Promise<number>;
  projectId(ref: unknown): Promise<number>;
  projectUniqId(ref: unknown): Promise<string>;
  /** Every project that the user can see, active ones first. */
  projects(): Promise<ProjectRow[]>;
  /** The same projects, and whether these are certain to be all. */
  projectList(): Promise<{ rows: ProjectRow[]; complete: boolean }>;
  task(ref: unknown): Promise<TaskDetail>;
  /** Runs the calls for the same name one after the other, for those that read a record, change it and write it back. */
  inTurn: KeyedQueue;
  /** The agent, by a name that is the same in all its calls. */
  caller: string;
  /** Shared by all agents (known-texts.ts). */
  knownTexts: Map<string, KnownText>;
}

export class ServerError extends Error {
  constructor(
    message: string,
    /** The HTTP status, or 0 when no answer came. */
    readonly status: number,
    /** The answer was JSON from the server itself, not the page of a proxy or a maintenance notice. */
    readonly inJson = false,
    /** The request never reached the server. */
    readonly unsent?: ApiResult['unsent'],
  ) {
    super(message);
  }
}

/** An expired session, a timeout and a rate limit say nothing about the requested record. */
const NO_VERDICT = [401, 408, 429];

/** Whether the server itself has refused the request, as with "not found" or "forbidden". Any other failure says nothing. */
export function isRefusal(e: unknown): boolean {
  if (!(e instanceof ServerError) || !e.inJson || NO_VERDICT.includes(e.status)) return false;
  return e.status === 200 || (e.status >= 400 && e.status < 500);
}

export const NO_RECORD =
  'Quorvel answered without the record. If this was a change, see whether it was made before you try again.';

/** Fails if an answer lacks the expected record. */
export function requireRecord<T extends { id: unknown }>(record: T | null | undefined): T {
  if (!isRecord(record) || !record.id) throw new Error(NO_RECORD);
  return record;
}

/** Converts digits to a number. Fails for a number that is too long, which would be sent rounded or as 1e+25. */
export function exactNumber(what: string, digits: string): number {
  if (!Number.isSafeInteger(Number(digits))) throw new Error(`That ${what} id is too long to be one.`);
  return Number(digits);
}

export const NUMERIC_ID = /^\d+$/;

interface Body {
  success?: boolean;
  data?: unknown;
  error?: unknown;
}

/** An id as callers give it, as text or a number. Nothing, 0 and blanks are no id. */
export function referenceOf(value: unknown): string {
  const ref = String(value || '').trim();
  // Each project has its own #12, and the servers would take any of them.
  if (/^#\d+$/.test(ref)) throw new Error(`${ref} is a number within a project, and no id. Find a task's id with search_tasks.`);
  return ref;
}

export function createClient(send: (request: ServerRequest) => Promise<ApiResult>): ToolClient {
  async function call<T>(request: ServerRequest): Promise<T | null> {
    const result = await send(request);
    const body = Object(result.data) as Body;
    if (!result.ok || body.success === false) {
      const reason = refusalOf(body) || result.error || `Quorvel request failed (${result.status})`;
      throw new ServerError(reason, result.status, isRecord(result.data), result.unsent);
    }
    return (('success' in body ? body.data : result.data) ?? null) as T | null;
  }

  async function api<T>(request: ServerRequest): Promise<T> {
    const data = await call(request);
    const isRead = (request.method ?? 'GET') === 'GET';
    if (isRead && !isRecord(data)) throw new Error(NO_RECORD);
    return recordOf(data) as T;
  }

  async function list<T>(request: ServerRequest): Promise<T[]> {
    const data = await call(request);
    const problem = listProblem(data, request.path);
    if (problem) throw new ServerError(problem, 200);
    return (data ?? []) as T[];
  }

  async function lab<T>(request: ServerRequest): Promise<T> {
    const { ok, status, data, error, unsent } = await send(request);
    const body: Body | null = isRecord(data) ? data : null;
    if (ok && (Array.isArray(data) || (body && body.success !== false))) return data as T;
    const said = typeof body?.error === 'string' ? body.error : '';
    throw new ServerError(said || error || `Quorvel request failed (${status})`, status, body !== null, unsent);
  }

  /** Returns a number unchanged, and for a uniq id the number that `resolve` finds. */
  async function numberOf(what: string, value: unknown, resolve: (ref: string) => Promise<unknown>): Promise<number> {
    const ref = referenceOf(value);
    if (NUMERIC_ID.test(ref)) return exactNumber(what, ref);
    if (!ref) throw new Error(`A ${what} id is required.`);
    const id = Number(await resolve(ref));
    if (!id) throw new Error(NO_RECORD);
    return id;
  }

  const taskId = (value: unknown) =>
    numberOf('task', value, async ref => {
      // As a part of an address, these two would lead to another page of the server.
      if (ref === '.' || ref === '..') throw new Error(`"${ref}" is not a task id.`);
      return (await api<{ taskId: number }>({ path: `/view/resolve/${encodeURIComponent(ref)}` })).taskId;
    });

  async function projectList() {
    const active = await listProjects('active', api);
    const completed = await listProjects('completed', api).catch((e: unknown) => ({ rows: [], complete: isRefusal(e) }));
    return { rows: [...active.rows, ...completed.rows] as ProjectRow[], complete: active.complete && completed.complete };
  }
  const projects = async () => (await projectList()).rows;

  return {
    api,
    list,
    call,
    lab,
    inTurn: createKeyedQueue(),
    caller: '',
    knownTexts: new Map(),
    taskId,
    projectId: value =>
      numberOf('project', value, async ref => {
        const found = await api<{ id: number }>({ path: '/scrum/api/projects/resolve', query: { uniq_id: ref } });
        return found.id;
      }),
    async projectUniqId(value) {
      const ref = referenceOf(value);
      if (!NUMERIC_ID.test(ref)) return ref;
      const found = (await projects()).find(p => Number(p.id) === Number(ref));
      if (!found) throw new Error(`Project ${ref} was not found.`);
      return found.uniqId;
    },
    projects,
    projectList,
    task: async value => requireRecord(await api<TaskDetail>({ path: `/scrum/api/tasks/${await taskId(value)}/detail` })),
  };
}
