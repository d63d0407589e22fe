// Stores the chats. Each message has its own key, so that saving a reply that is being written costs little in a long thread.
import { listOf, recordOf, textOf } from '#contract/values.js';
import { CHATS_KEY } from '../own-values.js';
import { readStoredJson, writeStored, writeStoredJson } from '../stored-values.js';
import { withoutUnsentTurn } from './apply-event.js';
import { readChat, readChatPrefs } from './read-stored.js';
import type { ChatMessage, ChatPrefs, HomeChat } from './records.js';

const PREFS_KEY = 'qv.home.chatPrefs';
const CHAT_SAVE_DELAY_MS = 750;

const keyOf = (chatId: string) => `${CHATS_KEY} ${chatId}`;
const messageKeyOf = (chatId: string, messageId: string) => `${keyOf(chatId)} ${messageId}`;

/** The chats that were saved last, by id. Only chats and messages that have been replaced since are converted to text again. */
const saved = new Map<string, HomeChat>();

export function loadChats(): HomeChat[] {
  return listOf(readStoredJson(CHATS_KEY)).flatMap(id => {
    const stored = recordOf(readStoredJson(keyOf(textOf(id))));
    const messages = listOf(stored['messages']).map(message => readStoredJson(messageKeyOf(textOf(id), textOf(message))));
    const chat = readChat({ ...stored, messages });
    if (chat) saved.set(chat.id, chat);
    return chat ?? [];
  });
}
export const loadChatPrefs = (): ChatPrefs => readChatPrefs(readStoredJson(PREFS_KEY));
export const saveChatPrefs = ({ cli, model, effort, access, accounts }: ChatPrefs): void =>
  writeStoredJson(PREFS_KEY, { cli, model, effort, access, accounts });

function saveMessages(chatId: string, messages: readonly ChatMessage[]): void {
  const before = saved.get(chatId)?.messages ?? [];
  const [known, kept] = [new Set(before), new Set(messages.map(({ id }) => id))];
  for (const message of messages.filter(one => !known.has(one))) writeStoredJson(messageKeyOf(chatId, message.id), message);
  for (const { id } of before.filter(one => !kept.has(one.id))) writeStored(messageKeyOf(chatId, id), null);
}

function saveChat(chat: HomeChat): void {
  saveMessages(chat.id, chat.messages);
  const messages = chat.messages.map(({ id }) => id);
  const queue = chat.queue.map(item => ({ ...item, images: undefined, imagesLost: undefined }));
  writeStoredJson(keyOf(chat.id), { ...chat, messages, queue });
  saved.set(chat.id, chat);
}

function removeChat(chatId: string): void {
  saveMessages(chatId, []);
  writeStored(keyOf(chatId), null);
  saved.delete(chatId);
}

export type ChatSaver = ReturnType<typeof createChatSaver>;

/** Writes the result of `currentChats` at the time of the save. */
export function createChatSaver(currentChats: () => readonly HomeChat[]) {
  let scheduled: ReturnType<typeof setTimeout> | undefined;

  function saveChats(): void {
    clearTimeout(scheduled);
    scheduled = undefined;
    // If the app ends before a message has reached the agent, the message must still be in the queue.
    const kept = currentChats().flatMap(chat => (chat.side ? [] : withoutUnsentTurn(chat)));
    const ids = kept.map(({ id }) => id);
    for (const chat of kept.filter(one => saved.get(one.id) !== one)) saveChat(chat);
    for (const id of [...saved.keys()].filter(one => !ids.includes(one))) removeChat(id);
    writeStoredJson(CHATS_KEY, ids);
  }

  return {
    saveChats,
    /** A later change does not delay the save. Otherwise a long reply would never be saved. */
    scheduleSaveChats(): void {
      scheduled ??= setTimeout(saveChats, CHAT_SAVE_DELAY_MS);
    },
    flushChats(): void {
      if (scheduled !== undefined) saveChats();
    },
  };
}
