import type { Handlers } from '../../contract/channels.js';
import { forcePendingKills } from '../../system/process-tree.js';
import type { Chat } from './chat.js';

export const chatHandlers = (chat: Chat): Handlers<'chat'> => ({
  'chat:send': chat.startChat,
  'chat:stop': chat.stopChat,
  'chat:answer': chat.answerPrompt,
  'chat:prompts': chat.pendingPrompts,
  'chat:forget': chat.forgetChat,
  'chat:files': chat.searchFiles,
  'chat:models': chat.chatModels,
});

/** Agents have process groups of their own, so they would not end with the app by themselves. */
export function endChatsOnExit(chat: Chat): void {
  process.once('exit', () => {
    chat.stopAllChats();
    forcePendingKills();
    chat.removePolicyFolder();
  });
}
