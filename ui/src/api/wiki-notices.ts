// The user's notifications in the wiki.
import { numberOf } from '#contract/values.js';
import { anyText, flagOf, integer, record } from './readers.js';
import type { Source } from './source.js';
import { wikiRows, wikiTell } from './wiki-request.js';

const WIKI_NOTIFICATIONS_LIMIT = 30;

const readNotice = record({
  id: integer,
  type: anyText,
  /** A sentence with the page's name in double quotes. */
  summary: anyText,
  /** The name of the person who has caused it. */
  actor: anyText,
  document_id: numberOf,
  is_read: flagOf,
  created: anyText,
});
export type WikiNotice = ReturnType<typeof readNotice>;

/** Newest first. Newer notices have higher ids. */
export async function wikiNotices(source: Source): Promise<WikiNotice[]> {
  return (await wikiRows('notifications', 'items', source, { limit: WIKI_NOTIFICATIONS_LIMIT })).map(readNotice);
}

export async function markWikiNoticeRead(id: number, source: Source): Promise<void> {
  await wikiTell('notifications/read', source, { id });
}
