import { useEffect, useState, type KeyboardEvent } from 'react';
import { Check, CornerDownRight, Image, Pencil, Play, X } from 'lucide-react';
import { MAX_PROMPT_CHARS } from '#contract/chat.js';
import { Button } from '../../../kit/button.js';
import { cx } from '../../../kit/cx.js';
import { IconButton } from '../../../kit/icon-button.js';
import { TextArea } from '../../../kit/text-area.js';
import { useHomeChat } from '../../../stores/chat/home-chat.js';
import type { HomeChat, QueuedMessage } from '../../../stores/chat/records.js';
import { onFirstClick } from '../first-click.js';
import { isComposing, isPlainEnter } from './keys.js';
import { focusMessageBox } from './message-box.js';

/** `onEnd` gets the new text, which is empty when the old one is to stay. */
function QueuedEditor({ text, onEnd }: { text: string; onEnd: (text: string) => void }) {
  const [typed, setTyped] = useState(text);
  function onKeyDown(event: KeyboardEvent) {
    const saves = isPlainEnter(event);
    if (!saves && (event.key !== 'Escape' || isComposing(event))) return;
    event.preventDefault();
    onEnd(saves ? typed.trim() : '');
  }
  return (
    <>
      <TextArea
        autoFocus
        rows={1}
        dir="auto"
        aria-label="Queued message"
        maxLength={MAX_PROMPT_CHARS}
        value={typed}
        onChange={event => setTyped(event.target.value)}
        onFocus={({ target }) => target.setSelectionRange(typed.length, typed.length)}
        onKeyDown={onKeyDown}
        className="my-0.5 mr-1 min-w-0 flex-1"
      />
      <IconButton size="sm" side="top" label="Save" icon={<Check />} onClick={() => onEnd(typed.trim())} />
      <IconButton size="sm" side="top" label="Cancel" icon={<X />} onClick={() => onEnd('')} />
    </>
  );
}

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

/** The messages that wait for the running reply. */
export function FollowUpQueue({ chat: { id: chatId, queue, queuePaused, running } }: { chat: HomeChat }) {
  const [editedId, setEditedId] = useState<string | null>(null);
  const editQueued = useHomeChat(state => state.editQueued);
  const removeQueued = useHomeChat(state => state.removeQueued);
  const resumeQueue = useHomeChat(state => state.resumeQueue);
  const holdQueued = useHomeChat(state => state.holdQueued);
  useEffect(() => {
    if (!editedId) return;
    holdQueued(chatId, editedId);
    return () => holdQueued(chatId, null);
  }, [chatId, editedId, holdQueued]);
  if (queue.length === 0) return null;

  function endEditing(itemId: string, text: string) {
    if (text) editQueued(chatId, itemId, text);
    setEditedId(null);
    focusMessageBox();
  }

  function remove(itemId: string) {
    removeQueued(chatId, itemId);
    focusMessageBox();
  }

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
      <ul className="max-h-36 overflow-y-auto pb-1">
        {queue.map(item => (
          <li key={item.id} className="flex min-h-7 items-center pr-1 pl-3">
            <CornerDownRight className="mr-2 size-3 text-faint" />
            {item.id === editedId ? (
              <QueuedEditor text={item.text} onEnd={text => endEditing(item.id, text)} />
            ) : (
              <>
                <QueuedText item={item} />
                <IconButton
                  size="sm"
                  side="top"
                  label="Edit queued message"
                  icon={<Pencil />}
                  onClick={() => setEditedId(item.id)}
                />
                <IconButton
                  size="sm"
                  side="top"
                  label="Remove queued message"
                  icon={<X />}
                  onClick={onFirstClick(() => remove(item.id))}
                />
              </>
            )}
          </li>
        ))}
      </ul>
    </section>
  );
}
