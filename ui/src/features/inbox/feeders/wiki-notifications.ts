// Reports the wiki's own notifications: mentions, reviews, action items and changes of watched pages.
import { myOpenHandoffs } from '../../../api/handoffs.js';
import { isNotConnected } from '../../../api/request.js';
import type { Source } from '../../../api/source.js';
import { wikiNotices, type WikiNotice } from '../../../api/wiki-notices.js';
import { useInbox } from '../../../stores/inbox.js';
import { rowTime, upsert } from './rows.js';

const WIKI_ATTENTION_TYPES = ['mention', 'review', 'review_request', 'changes_requested', 'action_item'];
const HANDOFF_TYPES = ['mention', 'action_item'];

/** Only notices with higher ids are new. There is no entry before a server's first answer, so a start reports nothing. */
const highestNoticeIds = new Map<Source, number>();

const wikiTitleFromSummary = (summary: string) => /"([^"]+)"/.exec(summary)?.[1] ?? 'Wiki page';

/** Null if the user has not connected the server. */
async function noticesOf(source: Source): Promise<WikiNotice[] | null> {
  try {
    return await wikiNotices(source);
  } catch (e) {
    if (isNotConnected(e)) return null;
    throw e;
  }
}

export async function feedWikiNotifications(source: Source, signal: AbortSignal): Promise<void> {
  const notices = await noticesOf(source);
  if (!notices) return;
  const highest = highestNoticeIds.get(source);
  /** An earlier notice has its row, or was left out. */
  const isUndecided = ({ id, type, is_read }: WikiNotice) =>
    HANDOFF_TYPES.includes(type) && !is_read && (highest === undefined || id > highest);
  const open = notices.some(isUndecided) ? await myOpenHandoffs(source).catch(() => []) : [];
  signal.throwIfAborted();
  const told = useInbox.getState().items.flatMap(({ handoff }) => (handoff?.source === source ? handoff : []));
  /**
   * Whether a notice belongs to a handoff, which creates an action item and then a mention. The handoff has its own row. Later
   * messages by its sender have none, even if they have been waiting for the app to start.
   */
  function isHandoff(notice: WikiNotice): boolean {
    const { type, actor, document_id } = notice;
    const handoffs = [...told, ...open].filter(({ from, pageId }) => from === actor && pageId === document_id);
    // Nobody gets a notice of an action item that they have given to themselves.
    if (type === 'mention' && handoffs.some(({ to }) => to === actor)) return true;
    const onPage = notices!.filter(other => other.actor === actor && other.document_id === document_id);
    const at = onPage.indexOf(notice);
    // The server sends only the newest notices, so the action item for the oldest mention may be missing.
    const hasActionItem = onPage[at + 1]?.type === 'action_item' || notice === notices!.at(-1);
    const isPair = type === 'mention' ? hasActionItem : onPage[at - 1]?.type === 'mention';
    return HANDOFF_TYPES.includes(type) && isPair && handoffs.length > 0;
  }

  for (const notice of notices.toReversed()) {
    const { summary: title, actor, document_id: docId } = notice;
    if (!docId || notice.is_read) continue;
    const id = `wikinote-${source}-${notice.id}`;
    const at = rowTime(id, notice.created);
    if (isHandoff(notice)) {
      useInbox.getState().leaveOut({ id, at });
      continue;
    }
    const isNew = highest !== undefined && notice.id > highest;
    upsert(
      {
        id,
        source: 'wiki',
        title,
        body: actor || undefined,
        at,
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
