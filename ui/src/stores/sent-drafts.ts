// Saves drafts. When the server has saved a draft, only what was saved is removed from it. If there is no answer, the draft stays
// and says so, since it could be saved twice if it were sent again.
import { create } from 'zustand';
import { isRecord, recordOf } from '#contract/values.js';
import { isSameJson } from '../api/answer.js';
import { mayHaveArrived } from '../api/request.js';
import { entryKey, isEntryOf } from './draft-keys.js';
import { discardDraft, draftOf, putDraft, shownValue, useDrafts, writeDraft, type Draft } from './drafts.js';

/** What has been changed in a field while its value was being saved. */
function changedSince(sent: unknown, now: unknown, from: unknown): unknown {
  const isAdded = !from && typeof sent === 'string' && typeof now === 'string';
  const rest = isAdded && now.startsWith(sent) ? now.slice(sent.length) : now;
  return rest === '' || isSameJson(rest, sent) ? undefined : rest;
}

/** What is left of a draft after an earlier state of it was saved. */
function withoutSaved(now: Draft, sent: Draft): Draft | undefined {
  if (!isRecord(now.value) || !isRecord(sent.value)) {
    const value = changedSince(sent.value, now.value, sent.from);
    return value === undefined ? undefined : { value, from: sent.from ? sent.value : sent.from };
  }
  const from = { ...recordOf(now.from) };
  const value: Record<string, unknown> = {};
  for (const [name, field] of Object.entries(now.value)) {
    const rest = name in sent.value ? changedSince(sent.value[name], field, from[name]) : field;
    if (rest === undefined) delete from[name];
    else value[name] = rest;
  }
  return Object.keys(value).length > 0 ? { value, from } : undefined;
}

function markSent(key: string, isSent: boolean): void {
  const draft = draftOf(key);
  if (draft) useDrafts.setState(({ drafts }) => ({ drafts: { ...drafts, [key]: { ...draft, isSent } } }));
}

/** The keys of the drafts that are being sent. */
export const useSentKeys = create<{ keys: readonly string[] }>(() => ({ keys: [] }));
const isSending = (key: string) => useSentKeys.getState().keys.includes(key);
const startSending = (key: string) => useSentKeys.setState(({ keys }) => ({ keys: [...keys, key] }));
/** The same drafts as they were when the sending began, by key. */
const underWay = new Map<string, Draft>();
function endSending(key: string): void {
  underWay.delete(key);
  useSentKeys.setState(({ keys }) => ({ keys: keys.filter(other => other !== key) }));
}

/** `save` has to remove the saved draft. */
async function deliver(key: string, save: () => Promise<unknown>): Promise<void> {
  const wasUnsure = draftOf(key)?.isSent === true;
  markSent(key, true);
  try {
    await save();
  } catch (e) {
    // If an earlier try may have been saved, this failure does not change that.
    if (!wasUnsure && !mayHaveArrived(e)) markSent(key, false);
    throw e;
  } finally {
    endSending(key);
  }
}

/** Texts that the user wanted to save again while an earlier state was being saved, as they were at that moment, by key. */
const again = new Map<string, Draft>();

async function sendState<T>(key: string, sent: Draft, untouched: T, request: (value: T) => Promise<unknown>): Promise<void> {
  startSending(key);
  underWay.set(key, sent);
  try {
    await deliver(key, async () => {
      await request(shownValue(sent, untouched));
      const now = draftOf(key);
      putDraft(key, now && withoutSaved(now, sent));
    });
  } catch (e) {
    again.delete(key);
    throw e;
  }
  const asked = again.get(key);
  again.delete(key);
  const next = asked && withoutSaved(asked, sent);
  if (next && draftOf(key)) await sendState(key, next, untouched, request);
}

/**
 * Saves a field or a form, and keeps only what was entered since. If it is called again during the save, the rest of a text is
 * saved afterwards. A form is not, as it closes after the save. Resolves to false if an earlier call saves the value.
 */
export async function sendDraft<T>(key: string, untouched: T, request: (value: T) => Promise<unknown>): Promise<boolean> {
  const draft = draftOf(key);
  if (isSending(key)) {
    if (draft && !isRecord(untouched)) again.set(key, draft);
    return false;
  }
  const nothing = isRecord(untouched) ? {} : untouched;
  const sent = draft ?? { value: nothing, from: nothing };
  putDraft(key, sent);
  await sendState(key, sent, untouched, request);
  return true;
}

/** For Cancel. What is being sent stays until it is saved, as the server may refuse it. */
export function cancelDraft(key: string): void {
  const sent = underWay.get(key);
  putDraft(key, sent && { ...sent, isSent: true });
}

/** `isUnsure`: an earlier try may have been saved, since there was no answer. */
export function useSendingState(key: string): { isSending: boolean; isUnsure: boolean } {
  const isUnderWay = useSentKeys(({ keys }) => keys.includes(key));
  const wasSent = useDrafts(({ drafts }) => drafts[key]?.isSent === true);
  return { isSending: isUnderWay, isUnsure: wasSent && !isUnderWay };
}

let lastEntryAt = 0;
/** The last save of each field's entries, by the field's key. */
const turns = new Map<string, Promise<unknown>>();
/** What the last entry has left in its field, such as the choices for the next task, by the field's key. */
const leftovers = new Map<string, Draft | undefined>();

/** The keys of the entries that were added in a field and are not saved yet, oldest first. */
export const entryKeysOf = (drafts: Readonly<Record<string, Draft>>, key: string): string[] =>
  Object.keys(drafts)
    .filter(entry => isEntryOf(entry, key))
    .toSorted();

/** Saves an entry after those before it. If that fails, it returns to its field, unless the user has entered something there. */
export function sendEntry<T>(key: string, entry: string, request: (value: T) => Promise<unknown>): Promise<void> {
  const left = draftOf(key);
  const isFree = !left || isSameJson(left.value, leftovers.get(key)?.value);
  startSending(entry);
  const turn = (turns.get(key) ?? Promise.resolve()).then(() =>
    deliver(entry, async () => {
      const draft = draftOf(entry);
      if (draft) await request(draft.value as T); // meanwhile the record may have been deleted
      discardDraft(entry);
    }),
  );
  turns.set(
    key,
    turn.catch(() => {
      const failed = draftOf(entry);
      if (!failed || !isFree || draftOf(key) !== left) return;
      putDraft(key, failed);
      discardDraft(entry);
    }),
  );
  return turn;
}

/** Sets a field to `next` at once, and saves its previous value as an entry. */
export function addEntry<T>(
  key: string,
  { value, empty, next }: { value: T; empty: T; next: T },
  request: (value: T) => Promise<unknown>,
): Promise<void> {
  lastEntryAt = Math.max(Date.now(), lastEntryAt + 1);
  const entry = entryKey(lastEntryAt, key);
  putDraft(entry, { value, from: empty });
  writeDraft(key, next, empty);
  leftovers.set(key, draftOf(key));
  return sendEntry(key, entry, request);
}
