// Saving drafts. A draft goes when the server has saved it, and only what was saved goes with it. When no answer comes, it stays
// and says so, as sent again it could stand there twice.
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

/** What is left of a draft once a former state of it has been saved. */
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

/** The keys of what is being sent. */
export const useSentKeys = create<{ keys: readonly string[] }>(() => ({ keys: [] }));
const isSending = (key: string) => useSentKeys.getState().keys.includes(key);
const startSending = (key: string) => useSentKeys.setState(({ keys }) => ({ keys: [...keys, key] }));
const endSending = (key: string) => useSentKeys.setState(({ keys }) => ({ keys: keys.filter(other => other !== key) }));

/** `save` has to take the saved draft out. */
async function deliver(key: string, save: () => Promise<unknown>): Promise<void> {
  const wasUnsure = draftOf(key)?.isSent === true;
  markSent(key, true);
  try {
    await save();
  } catch (e) {
    // That this try has failed says nothing about a former one.
    if (!wasUnsure && !mayHaveArrived(e)) markSent(key, false);
    throw e;
  } finally {
    endSending(key);
  }
}

/** By their keys, the texts that the user has asked to save while a former state of them was being saved, as they stood then. */
const again = new Map<string, Draft>();

async function sendState<T>(key: string, sent: Draft, untouched: T, request: (value: T) => Promise<unknown>): Promise<void> {
  startSending(key);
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
 * Saves what a field or form holds, and leaves only what was entered since. Asked again meanwhile, it saves the rest of
 * a text afterwards, but never a form: that closes once it is saved. Resolves to false when an earlier call does the saving.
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

/** `isUnsure`: a former try may have been saved, as its answer never came. */
export function useSendingState(key: string): { isSending: boolean; isUnsure: boolean } {
  const isUnderWay = useSentKeys(({ keys }) => keys.includes(key));
  const wasSent = useDrafts(({ drafts }) => drafts[key]?.isSent === true);
  return { isSending: isUnderWay, isUnsure: wasSent && !isUnderWay };
}

let lastEntryAt = 0;
/** By the key of a field, the end of the entry that is saved last. */
const turns = new Map<string, Promise<unknown>>();

/** The keys of what was taken out of a field and is not saved yet, oldest first. */
export const entryKeysOf = (drafts: Readonly<Record<string, Draft>>, key: string): string[] =>
  Object.keys(drafts)
    .filter(entry => isEntryOf(entry, key))
    .toSorted();

/** Saves an entry once those before it are through. One that fails goes back into its field, unless that was changed since. */
export function sendEntry<T>(key: string, entry: string, request: (value: T) => Promise<unknown>): Promise<void> {
  const left = draftOf(key);
  startSending(entry);
  const turn = (turns.get(key) ?? Promise.resolve()).then(() =>
    deliver(entry, async () => {
      const draft = draftOf(entry);
      if (draft) await request(draft.value as T); // its record may have been deleted meanwhile
      discardDraft(entry);
    }),
  );
  turns.set(
    key,
    turn.catch(() => {
      const failed = draftOf(entry);
      if (!failed || draftOf(key) !== left) return;
      putDraft(key, failed);
      discardDraft(entry);
    }),
  );
  return turn;
}

/** Puts `next` into a field at once, and saves what stood there as an entry of its own. */
export function addEntry<T>(
  key: string,
  { value, empty, next }: { value: T; empty: T; next: T },
  request: (value: T) => Promise<unknown>,
): Promise<void> {
  lastEntryAt = Math.max(Date.now(), lastEntryAt + 1);
  const entry = entryKey(lastEntryAt, key);
  putDraft(entry, { value, from: empty });
  writeDraft(key, next, empty);
  return sendEntry(key, entry, request);
}
