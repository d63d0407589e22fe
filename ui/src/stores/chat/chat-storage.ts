import { parseRecord } from '#contract/values.js';
import { readOwnedList, writeOwnedList } from '../own-values.js';
import { readStoredJson, writeStoredJson } from '../stored-values.js';
import { readChat, readChatPrefs } from './read-stored.js';
import type { ChatPrefs, HomeChat } from './records.js';

export const CHATS_KEY = 'qv.home.chats';
const PREFS_KEY = 'qv.home.chatPrefs';
const CHAT_SAVE_DELAY_MS = 750;

/** A chat is replaced when it changes, so only the changed ones have to be turned into text again. */
const storedForms = new WeakMap<HomeChat, string>();

export function loadChats(): HomeChat[] {
  return readOwnedList(CHATS_KEY).flatMap(json => {
    const chat = readChat(parseRecord(json));
    if (chat) storedForms.set(chat, json);
    return chat ?? [];
  });
}
export const loadChatPrefs = (): ChatPrefs => readChatPrefs(readStoredJson(PREFS_KEY));
export const saveChatPrefs = ({ cli, model, effort, access, accounts }: ChatPrefs): void =>
  writeStoredJson(PREFS_KEY, { cli, model, effort, access, accounts });

function storedForm(chat: HomeChat): string {
  let json = storedForms.get(chat);
  if (json === undefined) {
    json = JSON.stringify({ ...chat, queue: chat.queue.map(item => ({ ...item, images: undefined, imagesLost: undefined })) });
    storedForms.set(chat, json);
  }
  return json;
}

export type ChatSaver = ReturnType<typeof createChatSaver>;

/** Writes whatever `currentChats` answers at the moment of the write. */
export function createChatSaver(currentChats: () => readonly HomeChat[]) {
  let scheduled: ReturnType<typeof setTimeout> | undefined;

  function saveChats(): void {
    clearTimeout(scheduled);
    scheduled = undefined;
    const kept = currentChats().filter(chat => !chat.side);
    writeOwnedList(CHATS_KEY, kept.map(storedForm));
  }

  return {
    saveChats,
    /** Later changes ride along and do not push the save back, or a long reply would never be saved. */
    scheduleSaveChats(): void {
      scheduled ??= setTimeout(saveChats, CHAT_SAVE_DELAY_MS);
    },
    flushChats(): void {
      if (scheduled !== undefined) saveChats();
    },
  };
}
