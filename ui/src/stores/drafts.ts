// What the user has written or put together, and not saved yet. A draft belongs to its record, not to its field, so it survives a
// change of the tab, a reload, a quit and a crash. Only a save, Cancel, and the end of its record remove it.
import { useCallback, useEffect, useId, useLayoutEffect, useMemo, useRef, type Dispatch, type SetStateAction } from 'react';
import { create } from 'zustand';
import { isRecord, recordOf } from '#contract/values.js';
import { isSameJson } from '../api/answer.js';
import { isOfRecord, isSameInOtherState } from './draft-keys.js';
import { DRAFTS_KEY } from './own-values.js';
import { readStoredJson, storedKeysOf, writeStored } from './stored-values.js';

/** If there are more, the oldest are removed. */
const MAX_DRAFTS = 1000;

export interface Draft {
  /** For a form, only the changed fields. The others keep following the server, or what the app fills in. */
  value: unknown;
  /** What the field, or the changed fields of a form, contained before the first change. */
  from: unknown;
  /** The draft was sent and there was no answer, so it may have been saved. */
  isSent?: boolean;
}

interface Drafts {
  /** The draft that was changed last is at the end. */
  drafts: Readonly<Record<string, Draft>>;
}

const isDraft = (value: unknown): value is Draft => isRecord(value) && 'value' in value;

function storedDrafts(): Drafts['drafts'] {
  const found = storedKeysOf(DRAFTS_KEY).map(key => [key.slice(DRAFTS_KEY.length + 1), readStoredJson(key)] as const);
  return Object.fromEntries(found.filter((entry): entry is [string, Draft] => isDraft(entry[1])));
}

export const useDrafts = create<Drafts>(() => ({ drafts: storedDrafts() }));

useDrafts.subscribe(({ drafts }, { drafts: before }) => {
  for (const key of Object.keys({ ...before, ...drafts })) {
    if (drafts[key] === before[key]) continue;
    writeStored(`${DRAFTS_KEY} ${key}`, drafts[key] ? JSON.stringify(drafts[key]) : null);
  }
});

/** Texts are put one after the other. For a form, the older draft's choices count, since choices cannot be joined. */
function joined(older: Draft, newer: Draft): Draft {
  if (typeof older.value === 'string' && typeof newer.value === 'string')
    return { ...older, value: `${older.value}\n${newer.value}` };
  if (!isRecord(older.value) || !isRecord(newer.value)) return older;
  return { value: { ...newer.value, ...older.value }, from: { ...recordOf(newer.from), ...recordOf(older.from) } };
}

/** Call this once the stored drafts are those of the signed-in user, who may have begun some of them again meanwhile. */
export function addStoredDrafts(): void {
  const { drafts } = useDrafts.getState();
  const stored = storedDrafts();
  const begun = Object.entries(drafts).map(([key, draft]) => {
    const older = stored[key];
    return [key, older && !isSameJson(older, draft) ? joined(older, draft) : draft];
  });
  useDrafts.setState({ drafts: { ...stored, ...Object.fromEntries(begun) } });
}

/** Undefined if nothing was changed there. */
export const draftOf = (key: string): Draft | undefined => useDrafts.getState().drafts[key];

/** Stores a draft as the newest one. Undefined removes it. */
export function putDraft(key: string, draft: Draft | undefined): void {
  const { [key]: _, ...others } = useDrafts.getState().drafts;
  const all = Object.entries(others);
  if (draft) all.push([key, draft]);
  useDrafts.setState({ drafts: Object.fromEntries(all.slice(-MAX_DRAFTS)) });
}

/** The changed fields of a form, or any other changed value; undefined if nothing was changed. */
function changedPart(value: unknown, untouched: unknown): unknown {
  if (!isRecord(value) || !isRecord(untouched)) return isSameJson(value, untouched) ? undefined : value;
  const changed = Object.entries(value).filter(([name, field]) => !isSameJson(field, untouched[name]));
  return changed.length > 0 ? Object.fromEntries(changed) : undefined;
}

/** What the changed fields contained before their first change. */
function originOf(changed: unknown, untouched: unknown, old: Draft | undefined): unknown {
  if (!isRecord(changed) || !isRecord(untouched)) return old ? old.from : untouched;
  const known = { ...untouched, ...recordOf(old?.from) };
  return Object.fromEntries(Object.keys(changed).map(name => [name, known[name]]));
}

/** Stores what differs from the unchanged field or form. If nothing does, the draft is removed. */
export function writeDraft(key: string, value: unknown, untouched: unknown): void {
  const old = draftOf(key);
  const changed = changedPart(value, untouched);
  putDraft(key, changed === undefined ? undefined : { ...old, value: changed, from: originOf(changed, untouched, old) });
}

/** The value that a field shows. The form of the draft is checked, since another version of the app may have stored it. */
export function shownValue<T>(draft: Draft | undefined, untouched: T): T {
  if (!draft) return untouched;
  const { value } = draft;
  if (isRecord(untouched)) return { ...untouched, ...recordOf(value) };
  const fits = untouched === null || untouched === undefined || typeof value === typeof untouched;
  return fits ? (value as T) : untouched;
}

/**
 * Like `useState`, but the value is kept until it is saved. The key names the field and its record with its server: "comment task
 * qd 4". `untouched` is the value before the user changes it. It may change with the record. If the field is set to it, the draft
 * is removed.
 */
export function useDraft<T>(key: string, untouched: T): [T, Dispatch<SetStateAction<T>>] {
  const draft = useDrafts(({ drafts }) => drafts[key]);
  const newest = useRef(untouched);
  useLayoutEffect(() => {
    newest.current = untouched;
  });
  const set = useCallback(
    (next: SetStateAction<T>) => {
      const now = shownValue(draftOf(key), newest.current);
      writeDraft(key, typeof next === 'function' ? (next as (now: T) => T)(now) : next, newest.current);
    },
    [key],
  );
  const value = useMemo(() => shownValue(draft, untouched), [draft, untouched]);
  return [value, set];
}

/** What the record contains now, if it has changed since the draft began. For a form, only the fields that were changed in both. */
function newerPart(draft: Draft | undefined, saved: unknown): unknown {
  if (!draft) return undefined;
  const isNewer = (from: unknown, now: unknown, typed: unknown) => !isSameJson(from, now) && !isSameJson(typed, now);
  if (!isRecord(saved)) return isNewer(draft.from, saved, draft.value) ? saved : undefined;
  const [from, typed] = [recordOf(draft.from), recordOf(draft.value)];
  const newer = Object.keys(typed).filter(name => isNewer(from[name], saved[name], typed[name]));
  return newer.length > 0 ? Object.fromEntries(newer.map(name => [name, saved[name]])) : undefined;
}

export interface NewerValue<T> {
  /** For a form, only those fields. */
  value: T extends object ? Partial<T> : T;
  keepOwn: () => void;
  takeSaved: () => void;
}

/**
 * What somebody else has saved since the draft began, and what saving the draft would overwrite. `saved` is the record's present
 * value. The user has to choose first.
 */
export function useNewerValue<T>(key: string, saved: T): NewerValue<T> | undefined {
  const draft = useDrafts(({ drafts }) => drafts[key]);
  const newer = newerPart(draft, saved);
  if (newer === undefined || !draft) return undefined;
  const isForm = isRecord(newer) && isRecord(saved);
  return {
    value: newer as NewerValue<T>['value'],
    keepOwn: () => putDraft(key, { ...draft, from: isForm ? { ...recordOf(draft.from), ...newer } : newer }),
    takeSaved: () => writeDraft(key, isForm ? { ...saved, ...recordOf(draft.value), ...newer } : saved, saved),
  };
}

export interface EarlierDraft<T> {
  value: T;
  use: () => void;
  discard: () => void;
}

/**
 * For a key from `stateKey`: the newest draft of the same field for an earlier state of the record. It is offered to the user,
 * and never filled in by itself.
 */
export function useEarlierDraft<T>(key: string): EarlierDraft<T> | undefined {
  const earlier = useDrafts(({ drafts }) => Object.keys(drafts).findLast(other => isSameInOtherState(key, other)));
  const draft = useDrafts(({ drafts }) => (earlier === undefined ? undefined : drafts[earlier]));
  if (earlier === undefined || !draft) return undefined;
  const discard = () => discardDraft(earlier);
  const use = () => {
    discard();
    putDraft(key, draft);
  };
  return { value: draft.value as T, use, discard };
}

/** For Cancel. */
export const discardDraft = (key: string): void => putDraft(key, undefined);

/** Discards a form's draft if its text fields are empty. Otherwise its choices would be used for the next record. */
export function discardChoicesAlone(key: string, ...textFields: string[]): void {
  const form = recordOf(draftOf(key)?.value);
  if (!textFields.some(name => form[name])) discardDraft(key);
}

const keysOf = (record: string) => Object.keys(useDrafts.getState().drafts).filter(key => isOfRecord(key, record));

/** Whether a record, such as "task qd 4", has unsaved changes. */
export const hasDraftsOf = (record: string): boolean => keysOf(record).length > 0;

/** For a record that was deleted. */
export const discardDraftsOf = (record: string): void => keysOf(record).forEach(discardDraft);

/** Which of several fields for the same draft shows the editor, by the draft's key. */
const usePlaces = create<Readonly<Record<string, string | undefined>>>(() => ({}));

/**
 * For an editor that can be in several places at once, such as in a task's tab and in the details pane. Only one of them shows
 * it: after `moveHere`, this one.
 */
export function useEditorPlace(key: string): [isHere: boolean, moveHere: () => void] {
  const id = useId();
  const place = usePlaces(places => places[key]);
  const setPlace = useCallback((holder: string | undefined) => usePlaces.setState({ [key]: holder }), [key]);
  useEffect(() => {
    if (place === undefined) setPlace(id);
  }, [place, id, setPlace]);
  useEffect(
    () => () => {
      if (usePlaces.getState()[key] === id) setPlace(undefined);
    },
    [key, id, setPlace],
  );
  const moveHere = useCallback(() => setPlace(id), [id, setPlace]);
  return [place === id, moveHere];
}
