// What people do around a wiki page: comments, reviews, action items and watching.
import { flipTo } from '#contract/flip-to.js';
import { listOf } from '#contract/values.js';
import type { Source } from './source.js';
import { saveKeepingRows } from './user-busy.js';
import {
  readActionItem,
  readComment,
  readPerson,
  readReaction,
  readReviewEvent,
  readWatch,
  type WikiActionItem,
  type WikiComment,
  type WikiPerson,
  type WikiReviewEvent,
} from './wiki-records.js';
import { idInPath, wikiGet, wikiPost, wikiRows, wikiTell } from './wiki-request.js';

export async function wikiComments(docId: number, source: Source): Promise<WikiComment[]> {
  return (await wikiRows(`comments/${idInPath(docId)}`, 'comments', source)).map(readComment);
}

/** `body` is plain text. */
export async function addWikiComment(docId: number, body: string, source: Source): Promise<void> {
  await wikiPost(`comments/${idInPath(docId)}/add`, source, { body });
}

export const setWikiCommentResolved = (commentId: number, resolved: boolean, source: Source): Promise<boolean> =>
  saveKeepingRows(() =>
    flipTo(resolved, async () => (await wikiPost(`comment-resolve/${idInPath(commentId)}`, source))['is_resolved']),
  );

/** Adds the user's reaction, or removes it if it exists. */
export async function reactToWikiComment(commentId: number, emoji: string, source: Source): Promise<WikiComment['reactions']> {
  const { reactions } = await wikiPost(`comment-reaction/${idInPath(commentId)}`, source, { emoji });
  return listOf(reactions).map(readReaction);
}

export async function wikiReviewEvents(docId: number, source: Source): Promise<WikiReviewEvent[]> {
  return (await wikiRows(`review/${idInPath(docId)}/events`, 'events', source)).map(readReviewEvent);
}

export async function submitWikiReview(docId: number, reviewerId: number, note: string, source: Source): Promise<void> {
  await wikiPost(`review/${idInPath(docId)}/submit`, source, { reviewer_id: reviewerId, note });
}

export type WikiReviewDecision = 'approve' | 'request_changes';

export async function decideWikiReview(docId: number, action: WikiReviewDecision, note: string, source: Source): Promise<void> {
  await wikiPost(`review/${idInPath(docId)}/decide`, source, { action, note });
}

/** Oldest first. */
export async function wikiActionItems(docId: number, source: Source): Promise<WikiActionItem[]> {
  return (await wikiRows(`action-items/${idInPath(docId)}`, 'items', source)).map(readActionItem);
}

interface NewActionItem {
  docId: number;
  text: string;
  assigneeId: number | null;
  /** "YYYY-MM-DD" */
  dueDate: string | null;
}

export async function saveWikiActionItem({ docId, text, assigneeId, dueDate }: NewActionItem, source: Source): Promise<void> {
  await wikiPost('action-items/save', source, { document_id: docId, text, assignee_id: assigneeId, due_date: dueDate });
}

export const setWikiActionItemDone = (itemId: number, done: boolean, source: Source): Promise<boolean> =>
  saveKeepingRows(() => flipTo(done, async () => (await wikiPost(`action-items/toggle/${idInPath(itemId)}`, source))['is_done']));

export async function deleteWikiActionItem(itemId: number, source: Source): Promise<void> {
  await saveKeepingRows(() => wikiPost(`action-items/delete/${idInPath(itemId)}`, source));
}

export async function wikiWatch(docId: number, source: Source): Promise<{ page: boolean }> {
  const { watch } = await wikiGet(`watch/${idInPath(docId)}`, source);
  return readWatch(watch);
}

export async function setWikiWatch(docId: number, scope: 'page', on: boolean, source: Source): Promise<{ page: boolean }> {
  const { watch } = await wikiTell(`watch/${idInPath(docId)}`, source, { scope, on });
  return readWatch(watch);
}

/** An empty query returns everybody. */
export async function wikiMentionUsers(query: string, source: Source): Promise<WikiPerson[]> {
  return (await wikiRows('mention', 'users', source, { q: query })).map(readPerson);
}
