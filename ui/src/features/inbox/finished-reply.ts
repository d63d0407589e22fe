import { STOPPED } from '#contract/chat.js';
import { findChat } from '../../stores/chat/chat-store.js';
import { useHomeChat } from '../../stores/chat/home-chat.js';

export interface FinishedReply {
  chatId: string;
  chatTitle: string;
  projectName: string | undefined;
  /** Null if the turn has succeeded. */
  failure: string | null;
}

/**
 * Calls `onReply` for every turn that has ended by itself in a thread of the Home chat. Side chats and deleted threads are left
 * out, and so are turns that the user has stopped. Returns a function that removes the listener.
 */
export const onFinishedReply = (onReply: (reply: FinishedReply) => void): (() => void) =>
  window.qv.chat.onEvent(event => {
    if (event.type !== 'done' || event.error === STOPPED) return;
    const chat = findChat(useHomeChat.getState(), event.chatId);
    if (!chat || chat.side) return;
    onReply({
      chatId: event.chatId,
      chatTitle: chat.title || 'Home chat',
      projectName: chat.projectName ?? undefined,
      failure: event.ok ? null : event.error || 'It stopped with an error.',
    });
  });
