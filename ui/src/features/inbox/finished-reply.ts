import { STOPPED } from '#contract/chat.js';
import { findChat } from '../../stores/chat/chat-store.js';
import { useHomeChat } from '../../stores/chat/home-chat.js';

export interface FinishedReply {
  chatId: string;
  chatTitle: string;
  projectName: string | undefined;
  /** Null when the turn succeeded. */
  failure: string | null;
}

/**
 * Hears of every turn that ends by itself in a thread of the Home chat. Those of side chats and of threads that were deleted
 * meanwhile concern nobody, and whoever stops a turn knows of its end. Returns the function that stops listening.
 */
export const onFinishedReply = (take: (reply: FinishedReply) => void): (() => void) =>
  window.qv.chat.onEvent(event => {
    if (event.type !== 'done' || event.error === STOPPED) return;
    const chat = findChat(useHomeChat.getState(), event.chatId);
    if (!chat || chat.side) return;
    take({
      chatId: event.chatId,
      chatTitle: chat.title || 'Home chat',
      projectName: chat.projectName ?? undefined,
      failure: event.ok ? null : event.error || 'It stopped with an error.',
    });
  });
