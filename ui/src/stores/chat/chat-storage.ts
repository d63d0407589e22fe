import { toast } from '../../kit/toaster.js';
import { readStoredJson, tryWriteStored, writeStoredJson } from '../stored-values.js';
import { readChatPrefs, readChats } from './read-stored.js';
import type { ChatPrefs, HomeChat } from './records.js';

const CHATS_KEY = 'qv.home.chats';
const PREFS_KEY = 'qv.home.chatPrefs';
const CHAT_SAVE_DELAY_MS = 750;
/** Writing megabytes of chats holds the page up, so these are saved less often while a reply streams in: every 4 s for 3 MB. */
const CHARS_PER_MS = 700;
const NOT_SAVED_MESSAGE =
  'Your chats could not be saved, so a restart would lose the newest messages. Delete old threads to make room.';

export const loadChats = (): HomeChat[] => readChats(readStoredJson(CHATS_KEY));
export const loadChatPrefs = (): ChatPrefs => readChatPrefs(readStoredJson(PREFS_KEY));
export const saveChatPrefs = ({ cli, model, effort, access, accounts }: ChatPrefs): void =>
  writeStoredJson(PREFS_KEY, { cli, model, effort, access, accounts });

/** A chat is replaced when it changes, so a save has to turn only the changed ones into text again. */
const storedForms = new WeakMap<HomeChat, string>();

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
  let delay = CHAT_SAVE_DELAY_MS;
  let failing = false;

  function saveChats(): void {
    clearTimeout(scheduled);
    scheduled = undefined;
    const kept = currentChats().filter(chat => !chat.side);
    const json = `[${kept.map(storedForm).join(',')}]`;
    const saved = tryWriteStored(CHATS_KEY, json);
    delay = Math.max(CHAT_SAVE_DELAY_MS, json.length / CHARS_PER_MS);
    if (!saved && !failing) toast.warning(NOT_SAVED_MESSAGE);
    failing = !saved;
  }

  return {
    saveChats,
    /** Later changes ride along and do not push the save back, or a long reply would never be saved. */
    scheduleSaveChats(): void {
      scheduled ??= setTimeout(saveChats, delay);
    },
    flushChats(): void {
      if (scheduled !== undefined) saveChats();
    },
  };
}
