// The user's notifications in the wiki.
import { numberOf } from '#contract/values.js';
import { anyText, flagOf, integer, list, record } from './readers.js';
import type { Source } from './source.js';
import { wikiGet, wikiPost } from './wiki-request.js';

const WIKI_NOTIFICATIONS_LIMIT = 30;

const readNotice = record({
  id: integer,
  type: anyText,
  /** A sentence that names the page in double quotes. */
  summary: anyText,
  /** The name of who caused it. */
  actor: anyText,
  document_id: numberOf,
  is_read: flagOf,
  created: anyText,
});
export type WikiNotice = ReturnType<typeof readNotice>;

/** Newest first; ids rise with time. */
export async function wikiNotices(source: Source): Promise<WikiNotice[]> {
  const { items } = await wikiGet('notifications', source, { limit: WIKI_NOTIFICATIONS_LIMIT });
  return list(readNotice)(items);
}

export async function markWikiNoticeRead(id: number, source: Source): Promise<void> {
  await wikiPost('notifications/read', source, { id });
}
