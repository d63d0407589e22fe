import { isRecord } from '#contract/values.js';
import { useCallback, useState, type Dispatch, type SetStateAction } from 'react';
import { useNewest } from '../../api/answer.js';
import { sentenceOf } from '../../api/sentence.js';
import { toast } from '../../kit/toaster.js';
import { useDraft } from '../../stores/drafts.js';
import { cancelDraft, sendDraft, useSendingState } from '../../stores/sent-drafts.js';

export interface SentDraft<T> {
  value: T;
  setValue: Dispatch<SetStateAction<T>>;
  /** For Cancel. */
  discard: () => void;
  /** The value in the field is being saved. False once the user has changed a text since, which can then be sent next. */
  isSending: boolean;
  /** An earlier try may have been saved, as no answer came. Show `UnsureNote` then. */
  isUnsure: boolean;
  /**
   * Saves the value, and keeps only what was entered since. Resolves to true when it was saved and the field is still there, so
   * that a save closes only its own dialog. `showFailure` gets a failure while the field is there; otherwise a toast shows it.
   */
  send: (request: (value: T) => Promise<unknown>, showFailure?: (failure: string) => void) => Promise<boolean>;
}

/** A draft that is saved as a whole: a comment, or the form of a dialog. See `useDraft` for the key and `untouched`. */
export function useSentDraft<T>(key: string, untouched: T): SentDraft<T> {
  const [value, setValue] = useDraft(key, untouched);
  const { isSending, isUnsure } = useSendingState(key);
  const [lastSent, setLastSent] = useState(value);
  const isNewText = !isRecord(value) && value !== lastSent;
  const { join } = useNewest();
  const send = useCallback(
    async (request: (value: T) => Promise<unknown>, showFailure?: (failure: string) => void) => {
      const isStillThere = join();
      setLastSent(value);
      try {
        const isSaved = await sendDraft(key, untouched, request);
        return isSaved && isStillThere();
      } catch (e) {
        const show = showFailure && isStillThere() ? showFailure : toast.error;
        show(sentenceOf(e));
        return false;
      }
    },
    [key, untouched, value, join],
  );
  return { value, setValue, discard: () => cancelDraft(key), isSending: isSending && !isNewText, isUnsure, send };
}
