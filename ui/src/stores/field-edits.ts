// Saves a field when the user leaves it, even if the page ends at that moment. That page gets no answer, so each edit is stored
// until its answer is there, and the next page handles those that are left.
import type { ApiRequest } from '#contract/data.js';
import { createKeyedQueue } from '#contract/keyed-queue.js';
import { recordOf } from '#contract/values.js';
import { ApiError, requestApi } from '../api/request.js';
import { fieldEditKey, isFieldEdit } from './draft-keys.js';
import { discardDraft, draftOf, putDraft, useDrafts } from './drafts.js';

export interface FieldEdit {
  request: ApiRequest;
  /** The typed text; missing for a choice. */
  text?: string | undefined;
  sentAt: number;
}

const pageStart = Date.now();
/**
 * If an edit fails while the page is ending, the user does not see the error. If the sign-in has expired, a slow computer may
 * take this long to open the sign-in window.
 */
const SEEN_AFTER_MS = 15_000;

/** Sends a field's requests one after the other, since a server may take longer for the first than for the second. */
const inTurn = createKeyedQueue();

/** `record` names the edited record and its server, such as "task qd 4". The request may be sent twice, which must do no harm. */
export async function sendFieldEdit(record: string, request: ApiRequest, text?: string): Promise<unknown> {
  const key = fieldEditKey(request.path, record);
  const edit: FieldEdit = { request, text, sentAt: Date.now() };
  const kept = { value: edit, from: null };
  putDraft(key, kept);
  const isNewest = () => draftOf(key) === kept;
  try {
    const answer = await inTurn(key, () => requestApi(request));
    if (isNewest()) discardDraft(key);
    return answer;
  } catch (e) {
    // The server has neither accepted nor refused the text. The next page offers it to the user, and does not save it by itself.
    const isUnanswered = text !== undefined && e instanceof ApiError && [0, 401].includes(e.status);
    const left = isUnanswered ? { ...kept, value: { ...edit, sentAt: 0 } } : undefined;
    setTimeout(() => isNewest() && putDraft(key, left), SEEN_AFTER_MS);
    throw e;
  }
}

/** Returns and removes the edits of earlier pages that got no answer. Call this once the owner of the drafts is known. */
export function takeLeftEdits(): FieldEdit[] {
  const left = Object.entries(useDrafts.getState().drafts).filter(
    ([key, { value }]) => isFieldEdit(key) && Number(recordOf(value)['sentAt']) < pageStart,
  );
  for (const [key] of left) discardDraft(key);
  return left.map(([, { value }]) => value as FieldEdit);
}
