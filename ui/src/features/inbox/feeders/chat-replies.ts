/*
 * Puts a finished chat reply in the inbox under an id made from its chat, and skips a success
 * while the window has focus and Home is in sight.
 */
import { isKindInSight } from '../../../stores/workbench.js';
import type { FinishedReply } from '../finished-reply.js';
import { upsert } from './rows.js';

export function feedChatReply({ chatId, chatTitle, projectName, failure }: FinishedReply): void {
  if (!failure && document.hasFocus() && isKindInSight('home')) return;
  upsert(
    {
      id: `chat-${chatId}`,
      source: 'chat',
      title: `${failure ? 'Reply failed' : 'Reply ready'}: ${chatTitle}`,
      body: failure ?? projectName,
      at: Date.now(),
      attention: failure !== null,
      chatId,
    },
    { renotify: true },
  );
}
