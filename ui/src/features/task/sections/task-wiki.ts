// The calls about the wiki pages of a task.
import { requestApiEnvelope } from '../../../api/request.js';
import type { Source } from '../../../api/source.js';
import type { TaskDetail } from '../../../api/tasks.js';
import { WIKI_API_BASE } from '../../../api/wiki.js';

/**
 * In milliseconds, so one minute.
 */
export const TASK_WIKI_POLL_MS = 60_000;
export const WIKI_SEARCH_MIN_CHARS = 2;
export const WIKI_SEARCH_DELAY_MS = 300;

export interface LinkedPage {
  id: number;
  title: string;
  /** The name of its space. */
  space?: string | null;
}
export interface PageHit {
  id: number;
  title: string;
}
export interface WikiSpace {
  id: number;
  name: string;
  project_id: number | null;
}

/**
 * Both helpers put the wiki's base path in front of a relative one and hand on the source, so that
 * the functions below name only the endpoint. The type argument is a claim about the answer and is
 * not checked here, which is why callers mark fields as optional and supply a default.
 */
const get = <T>(path: string, query: Record<string, unknown>, source: Source) =>
  requestApiEnvelope<T>({ path: `${WIKI_API_BASE}/${path}`, query, source });
const post = <T>(path: string, body: object, source: Source) =>
  requestApiEnvelope<T>({ method: 'POST', path: `${WIKI_API_BASE}/${path}`, body, source });

export async function fetchTaskWikiPages(taskId: number, source: Source): Promise<LinkedPage[]> {
  const query = { target_type: 'task', target_id: taskId };
  // An answer without documents counts as a task with no linked pages. A failed request is not
  // caught here and rejects.
  return (await get<{ documents?: LinkedPage[] }>('wiki-for-target', query, source)).documents ?? [];
}

export const searchWikiPages = async (text: string, source: Source): Promise<PageHit[]> =>
  (await get<{ results?: PageHit[] }>('search', { q: text }, source)).results ?? [];

export const linkWikiPage = (pageId: number, taskId: number, source: Source) =>
  post('link-task', { document_id: pageId, task_id: taskId }, source);

export const unlinkWikiPage = (pageId: number, taskId: number, source: Source) =>
  post('unlink', { document_id: pageId, target_type: 'task', target_id: taskId }, source);

export interface SpaceChoices {
  /** Those of the task's project, in front. */
  own: WikiSpace[];
  others: WikiSpace[];
  /** The project has none, and the user may make one. */
  offersNew: boolean;
}

export async function fetchSpaceChoices({ project, source }: TaskDetail): Promise<SpaceChoices> {
  const answer = await get<{ spaces?: WikiSpace[]; permissions?: { manageSpaces?: boolean } }>('spaces', {}, source);
  const spaces = answer.spaces ?? [];
  // Both sides are made numbers, so an id sent as "12" still matches 12. A space with no project
  // gives Number(null), which is 0, and so matches no project with a positive id.
  const isOwn = (space: WikiSpace) => Number(space.project_id) === Number(project.id);
  const own = spaces.filter(isOwn);
  // The exact complement of the filter above, so each space lands in one list and the server's
  // order is kept within both.
  const others = spaces.filter(space => !isOwn(space));
  // Only a literal true grants the offer; if the permissions are absent, nothing is offered.
  return { own, others, offersNew: own.length === 0 && answer.permissions?.manageSpaces === true };
}

/** Answers its id. */
export async function createProjectSpace({ project, source }: TaskDetail): Promise<number> {
  const description = `Shared docs for ${project.name}: specs, screens, decisions and how-tos.`;
  const body = { name: project.name, project_id: project.id, description };
  return (await post<{ id: number }>('spaces/save', body, source)).id;
}

/** Answers its id. */
export const createWikiPage = async (spaceId: number, title: string, source: Source): Promise<number> =>
  (await post<{ id: number }>('doc-create', { space_id: spaceId, title }, source)).id;
