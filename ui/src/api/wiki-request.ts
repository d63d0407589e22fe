// The wiki answers with its fields beside "success", and every call names its server.
import { listOf } from '#contract/values.js';
import { noteChange } from './known-changes.js';
import { ApiError, requestApiEnvelope } from './request.js';
import type { Source } from './source.js';

const WIKI_API_BASE = '/wiki/docs/api';

/** `path` is what follows the wiki's prefix. For rows take `wikiRows`. */
export const wikiGet = (path: string, source: Source, query?: Record<string, unknown>) =>
  requestApiEnvelope({ method: 'GET', path: `${WIKI_API_BASE}/${path}`, source, ...(query && { query }) });

/** For an answer with rows in one field. */
export const wikiRows = async (path: string, field: string, source: Source, query?: Record<string, unknown>) =>
  listOf((await wikiGet(path, source, query))[field]);

/** For what the server only notes down, such as a visit: no view has to ask again because of it. */
export const wikiTell = (path: string, source: Source, body?: object) =>
  requestApiEnvelope({ method: 'POST', path: `${WIKI_API_BASE}/${path}`, source, ...(body && { body }) });

export async function wikiPost(path: string, source: Source, body?: object): Promise<Record<string, unknown>> {
  const answer = await wikiTell(path, source, body);
  noteChange({ kind: 'wiki', source });
  return answer;
}

export const isWikiId = (id: number): boolean => Number.isSafeInteger(id) && id > 0;

/** Ids may come out of a page's content, so only a whole number above 0 becomes part of a path. */
export function idInPath(id: number): number {
  if (!isWikiId(id)) throw new ApiError('not_found', 404);
  return id;
}
