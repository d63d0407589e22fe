// The Home chat: all threads, the choices for the next message, and the running turns.
import { create } from 'zustand';
import { useWorkbench } from '../workbench.js';
import { createChatSaver, loadChatPrefs, loadChats, saveChatPrefs } from './chat-storage.js';
import { createChatStore, findChat, type ChatStore, type ChoiceActions, type HomeChatStore } from './chat-store.js';
import { createFollowUps } from './follow-ups.js';
import type { ChatPrefs, HomeChat } from './records.js';
import { threadActions } from './threads.js';
import { createTurns } from './turns.js';

function choiceActions({ get, set, chatOf, change }: ChatStore): ChoiceActions {
  function choose(prefs: Partial<ChatPrefs>) {
    set(prefs);
    saveChatPrefs(get());
  }
  return {
    setAgent: (cli, model) => choose({ cli, model }),
    setEffort: effort => choose({ effort }),
    setAccess: access => choose({ access }),
    setAccount(agent, accountId) {
      const { [agent]: _, ...others } = get().accounts;
      choose({ accounts: accountId ? { ...others, [agent]: accountId } : others });
      const open = chatOf(get().activeId);
      if (open?.cli === agent) change(open.id, () => ({ account: accountId }));
    },
  };
}

const saver = createChatSaver((): readonly HomeChat[] => useHomeChat.getState().chats);

export const useHomeChat = create<HomeChatStore>()((set, get) => {
  const store = createChatStore(get, set, saver);
  const turns = createTurns(store, chatId => followUps.sendNext(chatId));
  const followUps = createFollowUps(store, turns.runTurn);
  return {
    ...loadChatPrefs(),
    chats: loadChats(),
    activeId: null,
    acpModels: {},
    acpCommands: {},
    ...choiceActions(store),
    ...threadActions(store),
    ...turns.actions,
    ...followUps.actions,
  };
});

/** Saves what has been written since the last save. Call this when the page ends. */
export const { flushChats } = saver;

/** Call this once the stored chats are those of the signed-in user. Chats that were begun before that stay at the top. */
export function addStoredChats(): void {
  useHomeChat.setState(({ chats }) => ({ chats: [...chats, ...loadChats().filter(({ id }) => !findChat({ chats }, id))] }));
  saver.saveChats();
}

/** Brings the Home tab to the front, and opens that chat if it still exists. */
export function openHomeChat(chatId?: string): void {
  useWorkbench.getState().openTab({ kind: 'home' });
  const store = useHomeChat.getState();
  if (chatId && findChat(store, chatId)) store.select(chatId);
}
