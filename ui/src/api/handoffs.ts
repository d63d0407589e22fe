// Handoffs are stored in the wiki, on one page for each task, with one action item for each handoff.
import type { CreateHandoffResult } from '#contract/bridge.js';
import { HANDOFF_TITLE_PREFIX, readHandoffItem, type HandoffRecord, type HandoffState } from '#contract/handoff-text.js';
import { ageOf } from './age.js';
import { onChange } from './known-changes.js';
import { sharedLoad } from './shared-load.js';
import type { Source } from './source.js';
import { readActionItem, type WikiActionItem } from './wiki-records.js';
import { wikiRows } from './wiki-request.js';
import { fetchTaskWikiPages } from './wiki-tasks.js';
import { wikiActionItems } from './wiki-teamwork.js';
import { wikiDoc } from './wiki.js';

/** The maximum number of tasks in one request for their wiki pages. */
const WIKI_TARGET_CHUNK = 20;
const ITEMS_KEPT_MS = 60_000;

export const handoffSenderLabel = ({ from, fromAgent }: Pick<HandoffRecord, 'from' | 'fromAgent'>): string =>
  fromAgent ? `${from} @ ${fromAgent}` : from;

/** Null if the action item is not a handoff. */
function parseHandoffItem(item: WikiActionItem, source: Source): HandoffRecord | null {
  const text = readHandoffItem(item.text);
  if (!text) return null;
  return {
    ...text,
    itemId: item.id,
    pageId: item.document_id,
    pageTitle: item.doc_title,
    to: item.assignee || null,
    toUserId: item.assignee_id,
    dueDate: item.due_date || null,
    done: item.is_done,
    source,
  };
}

const handoffsAmong = (items: WikiActionItem[], source: Source) => items.flatMap(item => parseHandoffItem(item, source) ?? []);

/** The task to which a handoff page is linked, or null. Each page is read only once. */
export const handoffPageTask = sharedLoad(async (pageId: number, source: Source) => {
  const { links } = await wikiDoc(pageId, source);
  return links.find(link => link.target_type === 'task')?.target_id ?? null;
}).load;

/** Newest first. */
export async function myOpenHandoffs(source: Source): Promise<HandoffRecord[]> {
  const items = await wikiRows('my-action-items', 'items', source, { scope: 'mine' });
  const open = handoffsAmong(items.map(readActionItem), source).filter(({ done }) => !done);
  const withTask = async (record: HandoffRecord) => ({
    ...record,
    taskId: await handoffPageTask(record.pageId, source).catch(() => null),
  });
  return Promise.all(open.sort((a, b) => b.itemId - a.itemId).map(withTask));
}

/** The present state of a handoff, and when its page was last changed. Null if it is done, deleted or handed to somebody else. */
export async function openHandoff({ pageId, itemId, toUserId, source }: HandoffRecord) {
  const [items, { doc }] = await Promise.all([wikiActionItems(pageId, source), wikiDoc(pageId, source)]);
  const record = handoffsAmong(items, source).find(other => other.itemId === itemId);
  return record && !record.done && record.toUserId === toUserId ? { record, pageModified: doc.modified } : null;
}

export interface TaskHandoffs {
  pageId: number;
  /** The newest open handoff. */
  current: HandoffRecord | null;
  /** The newest one that is done. */
  last: HandoffRecord | null;
}

/** The action items of pages, each until the page changes. */
const keptItems = sharedLoad((pageId: number, source: Source, _modified: string) => wikiActionItems(pageId, source));
let keptSince = 0;
onChange(({ kind }) => {
  if (kind === 'wiki') keptSince = 0;
});

/** A handoff that is marked as done does not change its page. So a colleague's mark shows only after a minute. */
function forgetOldItems(): void {
  if (ageOf(keptSince) < ITEMS_KEPT_MS) return;
  keptItems.forget();
  keptSince = Date.now();
}

/** Returns the handoffs by task id. Tasks without a handoff page are missing. */
export async function handoffsForTasks(taskIds: readonly number[], source: Source): Promise<Map<number, TaskHandoffs>> {
  const ids = [...new Set(taskIds)];
  const byTask = new Map<number, TaskHandoffs>();
  forgetOldItems();
  for (let at = 0; at < ids.length; at += WIKI_TARGET_CHUNK) {
    const chunk = ids.slice(at, at + WIKI_TARGET_CHUNK);
    const pages = (await fetchTaskWikiPages(chunk, source)).filter(({ title }) => title.startsWith(HANDOFF_TITLE_PREFIX));
    const items = await Promise.all(pages.map(({ id, modified }) => keptItems.load(id, source, modified)));
    const handoffs = handoffsAmong(items.flat(), source);
    for (const taskId of chunk) {
      // There are two pages if two people have created the task's first handoff at the same time.
      const pageIds = pages.filter(({ target_ids }) => target_ids.includes(taskId)).map(({ id }) => id);
      const [pageId] = pageIds;
      if (pageId === undefined) continue;
      const ofTask = handoffs.filter(handoff => pageIds.includes(handoff.pageId));
      byTask.set(taskId, {
        pageId,
        current: ofTask.findLast(({ done }) => !done) ?? null,
        last: ofTask.findLast(({ done }) => done) ?? null,
      });
    }
  }
  return byTask;
}

export interface HandoffDraft {
  taskId: number;
  source: Source;
  state: HandoffState;
  /** The id of the next person. */
  toUser?: number | undefined;
  /** Markdown. */
  summary: string;
  nextStep?: string;
  openQuestions?: string;
  branch?: string;
  pullRequest?: string;
  /** "YYYY-MM-DD" */
  dueDate?: string;
}

/** Runs the agents' tool as the signed-in user, and fails with the tool's own sentence. */
export function createHandoff(draft: HandoffDraft): Promise<CreateHandoffResult> {
  const { taskId, source, state, toUser, summary, nextStep, openQuestions, branch, pullRequest, dueDate } = draft;
  return window.qv.handoff.create({
    task_id: String(taskId),
    source,
    state,
    summary,
    ...(toUser && { to_user: String(toUser) }),
    ...(nextStep && { next_step: nextStep }),
    ...(openQuestions && { open_questions: openQuestions }),
    ...(branch && { branch }),
    ...(pullRequest && { pull_request: pullRequest }),
    ...(dueDate && { due_date: dueDate }),
  });
}
