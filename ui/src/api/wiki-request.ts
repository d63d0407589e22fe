// The wiki answers with its fields beside "success", and every call names its server.
import { ApiError, requestApiEnvelope } from './request.js';
import type { Source } from './source.js';

const WIKI_API_BASE = '/wiki/docs/api';

/** `path` is what follows the wiki's prefix. */
export const wikiGet = (path: string, source: Source, query?: Record<string, unknown>) =>
  requestApiEnvelope({ method: 'GET', path: `${WIKI_API_BASE}/${path}`, source, ...(query && { query }) });

export const wikiPost = (path: string, source: Source, body?: object) =>
  requestApiEnvelope({ method: 'POST', path: `${WIKI_API_BASE}/${path}`, source, ...(body && { body }) });

export const isWikiId = (id: number): boolean => Number.isSafeInteger(id) && id > 0;

/** Ids may come out of a page's content, so only a whole number above 0 becomes part of a path. */
export function idInPath(id: number): number {
  if (!isWikiId(id)) throw new ApiError('not_found', 404);
  return id;
}
