// The Home chat's threads: which one is open, and new ones that continue another.
import { discardDraftsOf } from '../drafts.js';
import { reportFailure, type ChatStore, type Refusal, type ThreadActions } from './chat-store.js';
import { forkOf, handoffOf, sideChatOf } from './copy-chat.js';
import type { HomeChat } from './records.js';

export function threadActions({ get, set, saver, chatOf, putFirst }: ChatStore): ThreadActions {
  function showCopy(copy: HomeChat): Refusal {
    putFirst(copy);
    get().select(copy.id);
    return null;
  }

  return {
    newChat: () => set({ activeId: null }),
    select(chatId) {
      const chat = chatOf(chatId);
      if (!chat) return set({ activeId: chatId });
      const { cli, model } = chat;
      set({ activeId: chatId, cli, model });
    },
    remove(chatId) {
      if (chatOf(chatId)?.running) get().stopChat(chatId);
      discardDraftsOf(`thread ${chatId}`);
      window.qv.chat.forget(chatId).catch(reportFailure);
      set(({ chats, activeId }) => ({
        chats: chats.filter(chat => chat.id !== chatId),
        activeId: activeId === chatId ? null : activeId,
      }));
      saver.saveChats();
    },

    forkChat(chatId, messageId) {
      const chat = chatOf(chatId);
      if (!chat || chat.running) return 'Wait for the reply to finish before forking.';
      const index = chat.messages.findIndex(({ id, role }) => id === messageId && role === 'user');
      return index < 0 ? 'Pick one of your messages to fork from.' : showCopy(forkOf(chat, index));
    },
    handoff(chatId, cli) {
      const chat = chatOf(chatId);
      if (!chat || chat.running) return 'Wait for the reply to finish before handing the chat over.';
      return chat.cli === cli ? 'This chat already uses that agent.' : showCopy(handoffOf(chat, cli));
    },
    openSide(chatId) {
      const chat = chatOf(chatId);
      if (!chat) return null;
      const side = sideChatOf(chat);
      set(({ chats }) => ({ chats: [side, ...chats] }));
      return side.id;
    },
  };
}
