// Sends the last changes to the main process before the page ends, and tells the user if the disk accepts none.
import { toast, UNTIL_DISMISSED } from '../kit/toaster.js';
import { flushChats } from '../stores/chat/home-chat.js';

const NOT_SAVED_TOAST = 'not-saved';

function warnWhileUnsaved(): void {
  let shown: string | null = null;
  window.qv.storage.onUnsaved(reason => {
    if (reason === shown) return;
    shown = reason;
    if (reason === null) {
      toast.dismiss(NOT_SAVED_TOAST);
      return void toast.success('Your changes are saved now.');
    }
    toast.warning('Your latest changes are not saved.', {
      id: NOT_SAVED_TOAST,
      description: `${reason} Quorvel keeps trying; if you quit now, changes to chats, tabs and settings are lost.`,
      ...UNTIL_DISMISSED,
    });
  });
}

export function guardStorage(): void {
  if (!window.qv) return;
  warnWhileUnsaved();
  // What a page sends at "pagehide" does not arrive any more.
  window.addEventListener('beforeunload', flushChats);
  window.qv.storage.onQuitting(flushChats);
}
