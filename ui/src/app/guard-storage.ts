// On a full disk the browser loses the page's storage without a word. So the main process keeps a copy, which
// is put back after a loss, and the user hears of it while changes cannot be saved.
import { INTACT_KEY } from '#contract/storage.js';
import { toast } from '../kit/toaster.js';
import { flushChats } from '../stores/chat/home-chat.js';
import { onStoredChange, readStored, restoreStored, storedKeys, writeStored } from '../stores/local-storage.js';

const COPY_DELAY_MS = 3000;
/** Sending megabytes of chats holds the page up, so a large round is followed by a longer delay: a minute for 3 MB. */
const CHARS_PER_MS = 50;
const NOT_SAVED_TOAST = 'not-saved';

function startCopying(): void {
  /** The first round takes everything, since the last page may have ended before its copy was made. */
  const changes = new Map(storedKeys().map(key => [key, readStored(key)]));
  changes.delete(INTACT_KEY);
  let delay = COPY_DELAY_MS;
  let timer: ReturnType<typeof setTimeout> | undefined = setTimeout(send, delay);

  function send(): void {
    clearTimeout(timer);
    timer = undefined;
    window.qv.storage.copy(Object.fromEntries(changes));
    const chars = [...changes.values()].reduce((sum, value) => sum + (value?.length ?? 0), 0);
    delay = Math.max(COPY_DELAY_MS, chars / CHARS_PER_MS);
    changes.clear();
  }

  onStoredChange((key, value) => {
    changes.set(key, value);
    timer ??= setTimeout(send, delay);
  });

  // What a page sends at "pagehide" no longer arrives.
  function sendRest(): void {
    flushChats();
    send();
  }
  window.addEventListener('beforeunload', sendRest);
  window.qv.storage.onQuitting(sendRest);
}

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
      duration: Infinity,
      cancel: { label: 'Dismiss', onClick: () => {} },
    });
  });
}

export async function guardStorage(): Promise<void> {
  if (!window.qv) return;
  warnWhileUnsaved();
  const copy = await window.qv.storage.restore(readStored(INTACT_KEY) !== null);
  const lost = Object.entries(copy).filter(([key, value]) => value !== readStored(key));
  writeStored(INTACT_KEY, '1');
  // A storage that takes nothing would have the page reload for ever.
  if (lost.length === 0 || readStored(INTACT_KEY) === null) return startCopying();
  restoreStored(lost);
  document.body.hidden = true; // until the reload it shows a workbench without the user's tabs and chats
  location.reload();
}
