// Requests to the wiki. Its answers have their fields beside "success".
import { listOf } from '#contract/values.js';
import { noteChange } from './known-changes.js';
import { ApiError, requestApiEnvelope } from './request.js';
import type { Source } from './source.js';

const WIKI_API_BASE = '/wiki/docs/api';

/** `path` is the part after the wiki's prefix. Use `wikiRows` for lists. */
export const wikiGet = (path: string, source: Source, query?: Record<string, unknown>) =>
  requestApiEnvelope({ method: 'GET', path: `${WIKI_API_BASE}/${path}`, source, ...(query && { query }) });

/** Returns the rows in one field of the answer. */
export const wikiRows = async (path: string, field: string, source: Source, query?: Record<string, unknown>) =>
  listOf((await wikiGet(path, source, query))[field]);

/** For something that the server only records, such as a visit. No view has to load again after it. */
export const wikiTell = (path: string, source: Source, body?: object) =>
  requestApiEnvelope({ method: 'POST', path: `${WIKI_API_BASE}/${path}`, source, ...(body && { body }) });

export async function wikiPost(path: string, source: Source, body?: object): Promise<Record<string, unknown>> {
  const answer = await wikiTell(path, source, body);
  noteChange({ kind: 'wiki', source });
  return answer;
}

export const isWikiId = (id: number): boolean => Number.isSafeInteger(id) && id > 0;

/** An id may come from a page's content, so only a whole number above 0 is accepted as a part of a path. */
export function idInPath(id: number): number {
  if (!isWikiId(id)) throw new ApiError('not_found', 404);
  return id;
}
