import { useEffect } from 'react';
import { requestApi } from '../../api/request.js';
import { notifyTaskUpdated } from '../../api/tasks.js';
import { takeLeftEdits, type FieldEdit } from '../../stores/field-edits.js';
import { inboxClaim } from '../../stores/inbox-account.js';
import { holdInToast, saveEntered } from './save-with-toast.js';

/** A reload takes less. After a longer time the edit could undo what somebody else has saved since. */
const SAVED_UNASKED_MS = 300_000;

async function send({ request }: FieldEdit): Promise<void> {
  await requestApi(request);
  notifyTaskUpdated(undefined, request.source);
}

async function saveLeftEdits(): Promise<void> {
  await inboxClaim.load();
  for (const edit of takeLeftEdits()) {
    const { text, sentAt } = edit;
    const save = () => saveEntered(() => send(edit), { text });
    if (Date.now() - sentAt < SAVED_UNASKED_MS) void save();
    // A choice is not offered: somebody may have made another one since, and it takes only a click.
    else if (text !== undefined)
      holdInToast('The app ended before the server had answered, so this may not be saved.', text, save);
  }
}

/** The field with the keyboard saves itself, as when the user leaves it. The page may stay after all. */
function leaveField(): void {
  const field = document.activeElement;
  if (!(field instanceof HTMLInputElement)) return;
  const hadFocus = document.hasFocus();
  field.blur();
  if (!hadFocus) field.dispatchEvent(new FocusEvent('focusout', { bubbles: true })); // behind another window the browser sends none
  field.focus();
}

/** Lets fields save themselves when the page ends, and sees to it that the server has got what they sent. */
export function useLeftEdits(): void {
  useEffect(() => {
    void saveLeftEdits().catch(() => {}); // nobody knows whose they are, so they wait for the next start
    // What a page sends at "pagehide" no longer arrives.
    window.addEventListener('beforeunload', leaveField);
    const stopListening = window.qv?.storage.onQuitting(leaveField);
    return () => {
      window.removeEventListener('beforeunload', leaveField);
      stopListening?.();
    };
  }, []);
}
