import type { Dispatch, SetStateAction } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { discardDraft, useDraft, useDrafts } from '../../stores/drafts.js';
import { addEntry, entryKeysOf, sendEntry, useSendingState, useSentKeys } from '../../stores/sent-drafts.js';
import { saveWithToast } from './save-with-toast.js';

/** An entry that has left its field but is not saved yet. */
export interface UnsavedEntry<T> {
  key: string;
  value: T;
  /** It is being saved, or waits for the entries before it. */
  isSending: boolean;
  /** It may have been saved, as no answer came. */
  isUnsure: boolean;
  retry: () => void;
  discard: () => void;
}

export interface Entries<T> {
  value: T;
  setValue: Dispatch<SetStateAction<T>>;
  /** Saves the value. The field then holds `next`, or nothing. */
  add: (next?: T) => void;
  /** The text in the field could not be saved, or may have been. Show `UnsureNote` then. */
  isUnsure: boolean;
  /** Show them with `UnsavedEntries`. */
  unsaved: UnsavedEntry<T>[];
}

/**
 * For a field that adds to a list. Enter clears it, so that on a slow server the user can type the next entry at once. The
 * entries are saved one after the other. See `useDraft` for the key.
 */
export function useEntries<T>(key: string, empty: T, save: (value: NoInfer<T>) => Promise<unknown>): Entries<T> {
  const [value, setValue] = useDraft(key, empty);
  const keys = useDrafts(useShallow(({ drafts }) => entryKeysOf(drafts, key)));
  const drafts = useDrafts(useShallow(state => keys.map(entry => state.drafts[entry]!)));
  const sending = useSentKeys(state => state.keys);
  const unsaved = keys.map((entry, i) => ({
    key: entry,
    value: drafts[i]!.value as T,
    isSending: sending.includes(entry),
    isUnsure: drafts[i]!.isSent === true && !sending.includes(entry),
    retry: () => void saveWithToast(() => sendEntry(key, entry, save)),
    discard: () => discardDraft(entry),
  }));
  const add = (next = empty) => void saveWithToast(() => addEntry(key, { value, empty, next }, save));
  return { value, setValue, add, unsaved, isUnsure: useSendingState(key).isUnsure };
}
