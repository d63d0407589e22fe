/*
 * Runs a small chat beside a thread: it draws the messages of the side chat, sends typed text to
 * it, and can copy its last answer into the message box of the thread. The side chat and the
 * thread are separate records in the store, so sending goes to `sideId`, while the draft and the
 * inserted answer belong to `chatId`. The panel does not delete anything itself; it calls
 * `onClose`, and its owner drops the side chat.
 */
import type { KeyboardEvent } from 'react';
import { CornerDownLeft, MessagesSquare, X } from 'lucide-react';
import { MAX_PROMPT_CHARS, WRONG_PROMPT_LENGTH } from '#contract/chat.js';
import { Button } from '../../kit/button.js';
import { cx } from '../../kit/cx.js';
import { IconButton } from '../../kit/icon-button.js';
import { toast } from '../../kit/toaster.js';
import { PaneHeader } from '../../kit/view.js';
import { findChat } from '../../stores/chat/chat-store.js';
import { useHomeChat } from '../../stores/chat/home-chat.js';
import { sideDraft } from '../../stores/chat/thread-drafts.js';
import { useDraft } from '../../stores/drafts.js';
import { isPlainEnter } from './composer/keys.js';
import { SendButton, StopButton, messageBox, messageText } from './composer/message-box.js';
import { insertIntoMessage } from './composer/use-message-text.js';
import { MessageList } from './timeline/MessageList.js';
import { lastAnswerOf } from './timeline/reply.js';

interface SideChatPanelProps {
  /**
   * The chat that is shown and written to here, not the thread.
   */
  sideId: string;
  /** The id of its thread. */
  chatId: string;
  /**
   * Expected to unmount the panel and remove the side chat; both ways out of the panel end with
   * it.
   */
  onClose: () => void;
}

/** A chat for questions that leave no trace in the thread. Closing the panel deletes it. */
export function SideChatPanel({ sideId, chatId, onClose }: SideChatPanelProps) {
  // May be undefined for a moment when the chat is already removed, hence the optional access
  // below.
  const side = useHomeChat(state => findChat(state, sideId));
  const sendTo = useHomeChat(state => state.sendTo);
  const stopChat = useHomeChat(state => state.stopChat);
  // Stored under the thread, as side chats come and go with new ids. If the panel goes away
  // because another thread was opened, `discard` does not run and the draft is not emptied here.
  const [typed, setTyped] = useDraft(sideDraft(chatId), '');
  // The trimmed text is what is checked, measured and sent, so a message of blanks counts as
  // empty.
  const text = typed.trim();
  // With no messages yet, `at(-1)` gives undefined, and the button for inserting stays away.
  const answer = lastAnswerOf(side?.messages.at(-1));

  function send() {
    // The Enter key gets here even while the send button is disabled or replaced by the stop
    // button, so the conditions are checked again.
    if (!text || !side || side.running) return;
    // A text of exactly MAX_PROMPT_CHARS still passes. A longer one stays in the box, so that the
    // user can shorten it.
    if (text.length > MAX_PROMPT_CHARS) return void toast.error(WRONG_PROMPT_LENGTH);
    sendTo(sideId, text);
    setTyped('');
  }

  function onKeyDown(event: KeyboardEvent) {
    if (!isPlainEnter(event)) return;
    // Otherwise Enter would also put a line break into the text area.
    event.preventDefault();
    send();
  }

  // The close button drops the unsent text too, as its tooltip says.
  function discard() {
    setTyped('');
    onClose();
  }

  function insertAnswer() {
    // Goes to the message of the thread, where the user can still edit it before sending.
    insertIntoMessage(chatId, answer);
    onClose();
  }

  return (
    <aside aria-label="Side chat" className="flex h-full flex-col">
      <PaneHeader
        icon={<MessagesSquare />}
        title="Side chat"
        actions={<IconButton label="Close side chat" tooltip="Close and discard" icon={<X />} onClick={discard} />}
      />
      {side?.messages.length ? (
        <MessageList key={sideId} chat={side} compact />
      ) : (
        <p className="flex-1 content-center px-8 text-center text-pretty text-muted-foreground">
          Ask a quick question without adding it to the thread. The side chat knows the conversation
          {side?.projectName && ` and the project ${side.projectName}`}. Insert its answer into your message when you are done.
        </p>
      )}
      <div className="grid gap-2 px-3 pb-4 [anchor-name:--under-toasts]">
        {answer && (
          <Button icon={<CornerDownLeft />} onClick={insertAnswer}>
            Insert answer into message
          </Button>
        )}
        <div className={cx(messageBox, 'min-w-0')}>
          <textarea
            autoFocus
            dir="auto"
            aria-label="Side chat message"
            placeholder="Ask on the side"
            value={typed}
            onChange={event => setTyped(event.target.value)}
            onKeyDown={onKeyDown}
            className={cx(messageText, 'min-h-11')}
          />
          <div className="flex justify-end p-1.5">
            {side?.running ? (
              <StopButton onClick={() => stopChat(sideId)} />
            ) : (
              <SendButton label="Send" disabled={!text} onClick={send} />
            )}
          </div>
        </div>
      </div>
    </aside>
  );
}
