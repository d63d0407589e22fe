// On a full disk the browser loses the page's storage without a word. So the main process keeps a copy, which
// is put back after a loss, and the user hears of it while changes cannot be saved.
import { INTACT_KEY } from '#contract/storage.js';
import { toast } from '../kit/toaster.js';
import { flushChats } from '../stores/chat/home-chat.js';
import { onStoredChange, readStored, restoreStored, storedKeys, writeStored } from '../stores/stored-values.js';

const COPY_DELAY_MS = 3000;
/** Taken at once, megabytes of chats would hold up the main process, and with it every terminal. */
const PIECE_CHARS = 200_000;
const PIECE_PAUSE_MS = 20;
/** A large round is followed by a longer delay, to spare the disk: a minute for 3 MB. */
const CHARS_PER_MS = 50;
const NOT_SAVED_TOAST = 'not-saved';

type Piece = Parameters<typeof window.qv.storage.copy>;

function piecesOf([key, value]: [key: string, value: string | null]): Piece[] {
  if (!value) return [[key, value, true]];
  const count = Math.ceil(value.length / PIECE_CHARS);
  return Array.from({ length: count }, (_, i) => [key, value.slice(i * PIECE_CHARS, (i + 1) * PIECE_CHARS), i === count - 1]);
}

function startCopying(): void {
  /** The first round takes everything, since the last page may have ended before its copy was made. */
  const changes = new Map(storedKeys().map(key => [key, readStored(key)]));
  changes.delete(INTACT_KEY);
  /** What is left of the round that is on its way. */
  const pieces: Piece[] = [];
  let delay = COPY_DELAY_MS;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function takeChanges(): void {
    pieces.push(...[...changes].flatMap(piecesOf));
    changes.clear();
  }
  function startRound(): void {
    takeChanges();
    const chars = pieces.reduce((sum, [, piece]) => sum + (piece?.length ?? 0), 0);
    delay = Math.max(COPY_DELAY_MS, chars / CHARS_PER_MS);
    sendPiece();
  }
  function sendPiece(): void {
    window.qv.storage.copy(...pieces.shift()!);
    schedule();
  }
  function schedule(): void {
    if (pieces.length > 0) timer = setTimeout(sendPiece, PIECE_PAUSE_MS);
    else timer = changes.size > 0 ? setTimeout(startRound, delay) : undefined;
  }
  schedule();

  onStoredChange((key, value) => {
    changes.set(key, value);
    if (timer === undefined) schedule();
  });

  // What a page sends at "pagehide" no longer arrives.
  function sendRest(): void {
    flushChats();
    takeChanges();
    clearTimeout(timer);
    timer = undefined;
    for (const piece of pieces.splice(0)) window.qv.storage.copy(...piece);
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
