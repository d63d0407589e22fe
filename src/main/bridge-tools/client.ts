// One project server as the tools see it: its data, or an error with a sentence that an agent can act on.
import type { ApiRequest, ApiResult } from '../../contract/data.js';
import type { ProjectRow, TaskDetail } from './records.js';

export type ServerRequest = Omit<ApiRequest, 'source'>;

export interface ToolClient {
  /** For endpoints that answer {success, data, error}: the data. */
  api<T>(request: ServerRequest): Promise<T>;
  /** For Test Lab, time logs and the wiki, which answer {success, ...fields}: the whole answer. */
  lab<T>(request: ServerRequest): Promise<T>;
  taskId(ref: unknown): Promise<number>;
  projectId(ref: unknown): Promise<number>;
  projectUniqId(ref: unknown): Promise<string>;
  /** Every project that the user can see, active ones first. */
  projects(): Promise<ProjectRow[]>;
  task(ref: unknown): Promise<TaskDetail>;
}

export class ServerError extends Error {
  constructor(
    message: string,
    /** 0 when no answer came. */
    readonly status: number,
  ) {
    super(message);
  }
}

export const messageOf = (e: unknown) => (e instanceof Error ? e.message : String(e));

const ERROR_CODES = new Map([
  ['NOT_SCRUM_PROJECT', 'This project does not use Scrum, so it has no sprints to start or complete.'],
  ['DEFECTS_DISABLED', 'Defects are turned off for this company.'],
]);
const PROJECT_PAGE_LIMIT = 500;
const PROJECT_MAX_PAGES = 20;
export const NUMERIC_ID = /^\d+$/;

interface Body {
  success?: boolean;
  data?: unknown;
  error?: unknown;
  action?: string;
}

/** An id as callers give it: text or a number; nothing, 0 and blanks are no id. */
export const referenceOf = (value: unknown) => String(value || '').trim();

function sentence(result: ApiResult, body: Body): string {
  const { error } = body;
  const code = typeof error === 'string' ? error : (Object(error) as { message?: string }).message;
  if (code === 'FORBIDDEN') return `You do not have permission for this in Quorvel${body.action ? ` (${body.action})` : ''}.`;
  return ERROR_CODES.get(code ?? '') || code || result.error || `Quorvel request failed (${result.status})`;
}

export function createClient(send: (request: ServerRequest) => Promise<ApiResult>): ToolClient {
  async function api<T>(request: ServerRequest): Promise<T> {
    const result = await send(request);
    const body = Object(result.data) as Body;
    if (!result.ok || body.success === false) throw new ServerError(sentence(result, body), result.status);
    return ('success' in body ? body.data : result.data) as T;
  }

  async function lab<T>(request: ServerRequest): Promise<T> {
    const { ok, status, data, error } = await send(request);
    const body: Body | null = typeof data === 'object' ? data : null;
    if (ok && body && body.success !== false) return body as T;
    const own = typeof body?.error === 'string' ? body.error : '';
    throw new ServerError(own || error || `Quorvel request failed (${status})`, status);
  }

  /** The number itself, or what `resolve` finds for a uniq id. */
  async function numberOf(what: string, value: unknown, resolve: (ref: string) => Promise<unknown>): Promise<number> {
    const ref = referenceOf(value);
    if (NUMERIC_ID.test(ref)) return Number(ref);
    if (!ref) throw new Error(`A ${what} id is required.`);
    return Number(await resolve(ref));
  }

  const taskId = (value: unknown) =>
    numberOf('task', value, async ref => {
      // As part of an address these two would name another page of the server.
      if (ref === '.' || ref === '..') throw new Error(`"${ref}" is not a task id.`);
      return (await api<{ taskId: number }>({ path: `/view/resolve/${encodeURIComponent(ref)}` })).taskId;
    });

  async function projectTab(tab: 'active' | 'completed'): Promise<ProjectRow[]> {
    const all: ProjectRow[] = [];
    for (let page = 1; page <= PROJECT_MAX_PAGES; page++) {
      const query = { tab, page, pageLimit: PROJECT_PAGE_LIMIT };
      const rows = (await api<{ projects?: ProjectRow[] } | null>({ path: '/projects/api/projects', query }))?.projects ?? [];
      all.push(...rows);
      if (rows.length < PROJECT_PAGE_LIMIT) break;
    }
    return all;
  }
  const projects = async () => [...(await projectTab('active')), ...(await projectTab('completed').catch(() => []))];

  return {
    api,
    lab,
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
    task: async value => api<TaskDetail>({ path: `/scrum/api/tasks/${await taskId(value)}/detail` }),
  };
}
