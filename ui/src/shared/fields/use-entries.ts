import type { Dispatch, SetStateAction } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { discardDraft, useDraft, useDrafts } from '../../stores/drafts.js';
import { addEntry, entryKeysOf, sendEntry, useSendingState, useSentKeys } from '../../stores/sent-drafts.js';
import { saveWithToast } from './save-with-toast.js';

/** What was taken out of its field and is not saved yet. */
export interface UnsavedEntry<T> {
  key: string;
  value: T;
  /** On its way, or waiting for those before it. */
  isSending: boolean;
  /** It may have been saved, as its answer never came. */
  isUnsure: boolean;
  retry: () => void;
  discard: () => void;
}

export interface Entries<T> {
  value: T;
  setValue: Dispatch<SetStateAction<T>>;
  /** Takes the value out of the field, which then holds `next` or nothing, and saves it. */
  add: (next?: T) => void;
  /** What stands in the field has failed, and may have been saved. Show `UnsureNote` then. */
  isUnsure: boolean;
  /** Show them with `UnsavedEntries`. */
  unsaved: UnsavedEntry<T>[];
}

/**
 * For a field that adds to a list: whoever types fast on a slow server goes on at once, as Enter takes the text out. Each text
 * is saved in turn. See `useDraft` for the key.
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
