import { isRecord } from '#contract/values.js';
import { useCallback, useState, type Dispatch, type SetStateAction } from 'react';
import { useNewest } from '../../api/answer.js';
import { sentenceOf } from '../../api/sentence.js';
import { toast } from '../../kit/toaster.js';
import { discardDraft, useDraft } from '../../stores/drafts.js';
import { sendDraft, useSendingState } from '../../stores/sent-drafts.js';

export interface SentDraft<T> {
  value: T;
  setValue: Dispatch<SetStateAction<T>>;
  /** For Cancel. */
  discard: () => void;
  /** What stands there now is on its way. A text that was changed since can be sent next. */
  isSending: boolean;
  /** A former try may have been saved, as its answer never came. Show `UnsureNote` then. */
  isUnsure: boolean;
  /**
   * Saves the value and leaves only what was entered since. Resolves to true when it was saved and its field is still there, so
   * that a save closes only its own dialog. A failure is told in a toast, or by `tell` while the field is there.
   */
  send: (request: (value: T) => Promise<unknown>, tell?: (failure: string) => void) => Promise<boolean>;
}

/** A draft that is saved as a whole: a comment, or the form of a dialog. See `useDraft` for the key and `untouched`. */
export function useSentDraft<T>(key: string, untouched: T): SentDraft<T> {
  const [value, setValue] = useDraft(key, untouched);
  const { isSending, isUnsure } = useSendingState(key);
  const [lastSent, setLastSent] = useState(value);
  const isNewText = !isRecord(value) && value !== lastSent;
  const { join } = useNewest();
  const send = useCallback(
    async (request: (value: T) => Promise<unknown>, tell?: (failure: string) => void) => {
      const isStillThere = join();
      setLastSent(value);
      try {
        const isSaved = await sendDraft(key, untouched, request);
        return isSaved && isStillThere();
      } catch (e) {
        const show = tell && isStillThere() ? tell : toast.error;
        show(sentenceOf(e));
        return false;
      }
    },
    [key, untouched, value, join],
  );
  return { value, setValue, discard: () => discardDraft(key), isSending: isSending && !isNewText, isUnsure, send };
}
