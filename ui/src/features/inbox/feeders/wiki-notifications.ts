// The wiki's own notifications: mentions, reviews, action items and changes of watched pages.
import type { HandoffRecord } from '#contract/handoff-text.js';
import { myOpenHandoffs } from '../../../api/handoffs.js';
import { isNotConnected } from '../../../api/request.js';
import type { Source } from '../../../api/source.js';
import { wikiNotices, type WikiNotice } from '../../../api/wiki-notices.js';
import { useInbox } from '../../../stores/inbox.js';
import { rowTime, upsert } from './rows.js';

const WIKI_ATTENTION_TYPES = ['mention', 'review', 'review_request', 'changes_requested', 'action_item'];
const HANDOFF_TYPES = ['mention', 'action_item'];

/** What lies above it is new. A server has no entry until it has answered once, so a start announces nothing. */
const highestNoticeIds = new Map<Source, number>();

const wikiTitleFromSummary = (summary: string) => /"([^"]+)"/.exec(summary)?.[1] ?? 'Wiki page';

/** Null while the user has not connected the server. */
async function noticesOf(source: Source): Promise<WikiNotice[] | null> {
  try {
    return await wikiNotices(source);
  } catch (e) {
    if (isNotConnected(e)) return null;
    throw e;
  }
}

export async function feedWikiNotifications(source: Source, signal: AbortSignal): Promise<void> {
  const [notices, handoffs] = await Promise.all([noticesOf(source), myOpenHandoffs(source).catch(() => [])]);
  signal.throwIfAborted();
  if (!notices) return;
  const told = useInbox.getState().items.flatMap(({ handoff }) => (handoff?.source === source ? handoff : []));
  /**
   * A handoff gives its receiver an action item, and then mentions them. It has a row of its own; what its sender writes later has
   * none, also when all of that has waited for the app to start.
   */
  function isHandoff(notice: WikiNotice): boolean {
    const { type, actor, document_id } = notice;
    const onPage = notices!.filter(other => other.actor === actor && other.document_id === document_id);
    const at = onPage.indexOf(notice);
    // The server sends only the newest notices, so the action item of a mention in the last place may be missing.
    const hasActionItem = onPage[at + 1]?.type === 'action_item' || notice === notices!.at(-1);
    const isPair = type === 'mention' ? hasActionItem : onPage[at - 1]?.type === 'mention';
    const isItsPage = ({ from, pageId }: HandoffRecord) => from === actor && pageId === document_id;
    return HANDOFF_TYPES.includes(type) && isPair && [...told, ...handoffs].some(isItsPage);
  }

  const highest = highestNoticeIds.get(source);
  for (const notice of notices.toReversed()) {
    const { summary: title, actor, document_id: docId } = notice;
    if (!docId || notice.is_read || isHandoff(notice)) continue;
    const id = `wikinote-${source}-${notice.id}`;
    const isNew = highest !== undefined && notice.id > highest;
    upsert(
      {
        id,
        source: 'wiki',
        title,
        body: actor || undefined,
        at: rowTime(id, notice.created),
        attention: WIKI_ATTENTION_TYPES.includes(notice.type),
        wiki: { docId, title: wikiTitleFromSummary(title), source },
        wikiNotice: { id: notice.id, source },
      },
      { renotify: isNew },
    );
    if (isNew) window.qv.notify.show({ title, body: actor, target: { view: 'inbox', itemId: id } }).catch(() => {});
  }
  highestNoticeIds.set(source, Math.max(highest ?? 0, ...notices.map(({ id }) => id)));
}
