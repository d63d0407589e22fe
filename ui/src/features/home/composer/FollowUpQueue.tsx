/*
 * Lists the follow-ups that wait behind a reply, and lets the user edit, remove or resume them.
 * The edited text is kept in the drafts store under a key made from the chat and the message, so a
 * half-finished edit is found again when the thread is shown later. While a message is open in the
 * editor, an effect holds it in the chat store, and its cleanup releases it. Saving stores the new
 * text before the editor closes and the hold ends.
 */
import { useEffect, useState, type KeyboardEvent } from 'react';
import { Check, CornerDownRight, Image, Pencil, Play, X } from 'lucide-react';
import { MAX_PROMPT_CHARS, WRONG_PROMPT_LENGTH } from '#contract/chat.js';
import { Button } from '../../../kit/button.js';
import { cx } from '../../../kit/cx.js';
import { IconButton } from '../../../kit/icon-button.js';
import { TextArea } from '../../../kit/text-area.js';
import { toast } from '../../../kit/toaster.js';
import { useHomeChat } from '../../../stores/chat/home-chat.js';
import type { HomeChat, QueuedMessage } from '../../../stores/chat/records.js';
import { followUpDraft } from '../../../stores/chat/thread-drafts.js';
import { discardDraft, useDraft, useDrafts } from '../../../stores/drafts.js';
import { isComposing, isPlainEnter } from './keys.js';
import { focusMessageBox } from './message-box.js';

interface QueuedEditorProps {
  draftKey: string;
  text: string;
  /** Whether the user has just opened it. */
  takesFocus: boolean;
  /**
   * Lets the queue mark this message as opened, also when the editor was restored from a draft and
   * not opened by a click.
   */
  onFocus: () => void;
  /** Called with the new text, or with an empty one if the old text stays. */
  onEnd: (text: string) => void;
}

function QueuedEditor({ draftKey, text, takesFocus, onFocus, onEnd }: QueuedEditorProps) {
  // Starts from the queued text, unless a draft from an earlier edit exists.
  const [typed, setTyped] = useDraft(draftKey, text);
  function save() {
    // A text that is too long leaves the editor open, so nothing typed is lost. A text of spaces
    // alone becomes empty, which keeps the old message.
    if (typed.trim().length > MAX_PROMPT_CHARS) toast.error(WRONG_PROMPT_LENGTH);
    else onEnd(typed.trim());
  }
  function onKeyDown(event: KeyboardEvent) {
    const saves = isPlainEnter(event);
    // During composition, Escape belongs to the input method and must not throw the edit away.
    // Other keys, Shift+Enter among them, go on to the text area.
    if (!saves && (event.key !== 'Escape' || isComposing(event))) return;
    event.preventDefault();
    if (saves) save();
    else onEnd('');
  }
  return (
    <>
      <TextArea
        autoFocus={takesFocus}
        rows={1}
        dir="auto"
        aria-label="Queued message"
        value={typed}
        onChange={event => setTyped(event.target.value)}
        onFocus={({ target }) => {
          // Puts the caret at the end, so that the user can go on writing there.
          target.setSelectionRange(typed.length, typed.length);
          onFocus();
        }}
        onKeyDown={onKeyDown}
        className="my-0.5 mr-1 min-w-0 flex-1"
      />
      <IconButton size="sm" side="top" label="Save" icon={<Check />} onClick={save} />
      <IconButton size="sm" side="top" label="Cancel" icon={<X />} onClick={() => onEnd('')} />
    </>
  );
}

/**
 * A message without text consists of its images, so it is called "Image". If the images are lost,
 * the count remains and is marked as a warning.
 */
const QueuedText = ({ item: { text, imageCount, imagesLost } }: { item: QueuedMessage }) => (
  <>
    <span dir="auto" className="min-w-0 flex-1 truncate text-left">
      {text || 'Image'}
    </span>
    {imageCount > 0 && (
      <span
        className={cx(
          'flex flex-none items-center gap-1 px-1 text-sm',
          imagesLost ? 'text-warning-text' : 'text-muted-foreground',
        )}
      >
        <Image className="size-3" />
        {imageCount}
        {imagesLost && ' (images lost)'}
      </span>
    )}
  </>
);

/** The messages that wait for the end of the reply. */
export function FollowUpQueue({ chat: { id: chatId, queue, queuePaused, running } }: { chat: HomeChat }) {
  // The message opened in this view. It is forgotten when the view goes away, unlike the draft.
  const [openedId, setOpenedId] = useState<string | null>(null);
  // The first message in the queue with a saved draft. The selector returns its id and not the
  // drafts, so typing in the editor does not render the whole queue again.
  const halfEdited = useDrafts(({ drafts }) => queue.find(({ id }) => followUpDraft(chatId, id) in drafts)?.id);
  const editedId = openedId ?? halfEdited ?? null;
  const editQueued = useHomeChat(state => state.editQueued);
  const removeQueued = useHomeChat(state => state.removeQueued);
  const resumeQueue = useHomeChat(state => state.resumeQueue);
  const holdQueued = useHomeChat(state => state.holdQueued);
  // When the editor moves from one message to another, the cleanup first lifts the old hold and
  // then the new one is set. The cleanup also runs when the user switches to another thread.
  useEffect(() => {
    if (!editedId) return;
    holdQueued(chatId, editedId);
    return () => holdQueued(chatId, null);
  }, [chatId, editedId, holdQueued]);
  // Must stay below the hooks, as React needs the same hooks in each render, also when the queue
  // becomes empty.
  if (queue.length === 0) return null;

  // The new text is stored first, so that the message cannot leave with its old one once the hold
  // ends. Without a text, the edit is just dropped. Both the draft and openedId must be cleared,
  // as either would keep the editor open.
  function endEditing(itemId: string, text: string) {
    if (text) editQueued(chatId, itemId, text);
    discardDraft(followUpDraft(chatId, itemId));
    setOpenedId(null);
    focusMessageBox();
  }

  // The clicked button disappears with its row, so the focus has to go somewhere useful.
  function remove(itemId: string) {
    removeQueued(chatId, itemId);
    focusMessageBox();
  }

  // The button is offered only while the queue is paused and no reply is running, and it goes away
  // after the click, so the focus moves to the message box.
  function resume() {
    resumeQueue(chatId);
    focusMessageBox();
  }

  return (
    <section aria-label="Queued follow-ups" className="mx-3 rounded-t-lg border border-b-0 bg-well">
      <header className="flex h-8 items-center justify-between pr-1 pl-3 text-sm font-medium text-muted-foreground">
        {queuePaused ? `Queue paused, ${queue.length} waiting` : `${queue.length} queued`}
        {queuePaused && !running && (
          <Button size="sm" icon={<Play className="size-3" />} onClick={resume}>
            Resume
          </Button>
        )}
      </header>
      <ul className="max-h-[min(9rem,15vh)] overflow-y-auto pb-1">
        {queue.map(item => (
          <li key={item.id} className="flex min-h-7 items-center pr-1 pl-3">
            <CornerDownRight className="mr-2 size-3 text-faint" />
            {item.id === editedId ? (
              <QueuedEditor
                draftKey={followUpDraft(chatId, item.id)}
                text={item.text}
                takesFocus={item.id === openedId}
                onFocus={() => setOpenedId(item.id)} // it stays open even if its text is the old one again
                onEnd={text => endEditing(item.id, text)}
              />
            ) : (
              <>
                <QueuedText item={item} />
                <IconButton
                  size="sm"
                  side="top"
                  label="Edit queued message"
                  icon={<Pencil />}
                  onClick={() => setOpenedId(item.id)}
                />
                <IconButton size="sm" side="top" label="Remove queued message" icon={<X />} onClick={() => remove(item.id)} />
              </>
            )}
          </li>
        ))}
      </ul>
    </section>
  );
}
