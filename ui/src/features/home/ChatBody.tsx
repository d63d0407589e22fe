/*
 * Draws one chat from the store by its id: the message list, loaded as a separate chunk, and below
 * it the composer. Both get the same chat object, and the list can ask the store for a fork at a
 * message.
 */
import { useCallback } from 'react';
import { toast } from '../../kit/toaster.js';
import { lazyView } from '../../shared/tabs/lazy-view.js';
import { findChat } from '../../stores/chat/chat-store.js';
import { useHomeChat } from '../../stores/chat/home-chat.js';
import { Composer } from './composer/Composer.js';

const MessageList = lazyView(async () => (await import('./timeline/MessageList.js')).MessageList, null);

/** The open chat above its composer. */
export function ChatBody({ chatId }: { chatId: string }) {
  const chat = useHomeChat(state => findChat(state, chatId));
  const fork = useCallback(
    (messageId: string) => {
      // The store answers with a text if it refuses the fork; nothing is shown otherwise.
      const refusal = useHomeChat.getState().forkChat(chatId, messageId);
      if (refusal) toast.error(refusal);
    },
    [chatId],
  );
  // The id may have left the store, for example after a delete.
  if (!chat) return null;
  return (
    <>
      <div className="flex min-h-0 flex-1 flex-col">
        <MessageList key={chatId} chat={chat} onFork={fork} />
      </div>
      <div className="mx-auto w-full max-w-[48rem] px-3 pb-4 [anchor-name:--under-toasts]">
        <Composer chat={chat} />
      </div>
    </>
  );
}
