import { useEffect } from 'react';
import { requestApi } from '../../api/request.js';
import { notifyTaskUpdated } from '../../api/tasks.js';
import { takeLeftEdits, type FieldEdit } from '../../stores/field-edits.js';
import { inboxClaim } from '../../stores/inbox-account.js';
import { holdInToast, saveEntered } from './save-with-toast.js';

/** Longer than a reload takes. Later, saving the edit could undo what somebody else has saved since. */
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
    // A choice is not offered again: somebody may have made another one since, and choosing again takes only a click.
    else if (text !== undefined)
      holdInToast('The app ended before the server had answered, so this may not be saved.', text, save);
  }
}

/** Makes the focused field save itself, as when the user leaves it. The field gets the focus back, as the page may stay after all. */
function leaveField(): void {
  const field = document.activeElement;
  if (!(field instanceof HTMLInputElement)) return;
  const hadFocus = document.hasFocus();
  field.blur();
  if (!hadFocus) field.dispatchEvent(new FocusEvent('focusout', { bubbles: true })); // missing while another window is in front
  field.focus();
}

/** Lets fields save themselves when the page ends. What the last page sent without getting an answer is sent again. */
export function useLeftEdits(): void {
  useEffect(() => {
    void saveLeftEdits().catch(() => {}); // the account is unknown, so the edits wait for the next start
    // Requests that a page makes on "pagehide" no longer arrive.
    window.addEventListener('beforeunload', leaveField);
    const stopListening = window.qv?.storage.onQuitting(leaveField);
    return () => {
      window.removeEventListener('beforeunload', leaveField);
      stopListening?.();
    };
  }, []);
}
