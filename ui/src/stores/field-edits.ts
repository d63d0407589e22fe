// A field that is left saves itself, also when the page ends at that moment. Such a page hears no answer any more, so each edit
// is kept until its answer has come, and the next page finds what is left.
import type { ApiRequest } from '#contract/data.js';
import { recordOf } from '#contract/values.js';
import { ApiError, requestApi } from '../api/request.js';
import { fieldEditKey, isFieldEdit } from './draft-keys.js';
import { discardDraft, draftOf, putDraft, useDrafts } from './drafts.js';

export interface FieldEdit {
  request: ApiRequest;
  /** What was typed; missing for a choice. */
  text?: string | undefined;
  sentAt: number;
}

const pageStart = Date.now();
/**
 * The page may be about to end when an edit fails, and nobody sees what it says of that. When the sign-in has ended, a slow computer
 * takes its time to open the sign-in window first.
 */
const SEEN_AFTER_MS = 15_000;

/** By field, the end of its newest request. */
const ends = new Map<string, Promise<void>>();

/** Sends a field's requests one after the other: a server may be slower with the first than with the second. */
function requestInTurn(field: string, request: ApiRequest): Promise<unknown> {
  const answer = (ends.get(field) ?? Promise.resolve()).then(() => requestApi(request));
  const end = () => {};
  ends.set(field, answer.then(end, end));
  return answer;
}

/** `record` is the edited one with its server, such as "task qd 4". The request has to be one that may arrive twice. */
export async function sendFieldEdit(record: string, request: ApiRequest, text?: string): Promise<unknown> {
  const key = fieldEditKey(request.path, record);
  const edit: FieldEdit = { request, text, sentAt: Date.now() };
  const kept = { value: edit, from: null };
  putDraft(key, kept);
  const isNewest = () => draftOf(key) === kept;
  try {
    const answer = await requestInTurn(key, request);
    if (isNewest()) discardDraft(key);
    return answer;
  } catch (e) {
    // A text that the server has neither taken nor refused is offered by the next page, which does not save it unasked.
    const isUnanswered = text !== undefined && e instanceof ApiError && [0, 401].includes(e.status);
    const left = isUnanswered ? { ...kept, value: { ...edit, sentAt: 0 } } : undefined;
    setTimeout(() => isNewest() && putDraft(key, left), SEEN_AFTER_MS);
    throw e;
  }
}

/** Takes out the edits of former pages that got no answer. Ask once the owner of the drafts is known. */
export function takeLeftEdits(): FieldEdit[] {
  const left = Object.entries(useDrafts.getState().drafts).filter(
    ([key, { value }]) => isFieldEdit(key) && Number(recordOf(value)['sentAt']) < pageStart,
  );
  for (const [key] of left) discardDraft(key);
  return left.map(([, { value }]) => value as FieldEdit);
}
