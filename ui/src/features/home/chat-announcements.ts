// Reads out to screen readers what an agent in the chat says or asks.
import { useEffect } from 'react';
import { announce } from '../../kit/announcer.js';
import { markdownWords } from '../../shared/markup/ChatMarkdown.js';
import { useHomeChat } from '../../stores/chat/home-chat.js';
import type { ChatMessage, HomeChat, MessagePart, PromptPart } from '../../stores/chat/records.js';
import { approvalToolLabel } from '../../stores/chat/tool-summaries.js';
import { isKindInSight } from '../../stores/workbench.js';
import { lastAnswerOf } from './timeline/reply.js';

/**
 * An answered card stays among the parts, so its kind alone is not enough.
 */
const waits = (part: MessagePart): part is PromptPart => part.kind === 'prompt' && part.state === 'pending';

function questionOf({ prompt }: PromptPart): string {
  if (prompt.kind === 'approval') return `Allow ${approvalToolLabel(prompt.tool)}? ${prompt.description}`;
  return prompt.questions.map(({ question }) => question).join(' ');
}

const replyOf = ({ messages }: HomeChat): ChatMessage | undefined => messages.findLast(({ role }) => role === 'assistant');

/** New cards, or the end of the reply. Its pieces would interrupt each other. */
function newsOf(reply: ChatMessage, before: ChatMessage, inSight: boolean): string[] {
  // Relies on new parts being added at the end: with 2 parts before and 3 now, only the third is
  // looked at. A card that merely changes its state is not read again.
  const cards = reply.parts.slice(before.parts.length).filter(waits).map(questionOf);
  // Goes on only in the update in which the reply turns from pending to finished.
  if (reply.pending || !before.pending) return cards;
  if (reply.error) return [reply.error];
  // A chat out of sight, or an answer without words, gets the short notice.
  return [(inSight && markdownWords(lastAnswerOf(reply))) || 'Reply ready'];
}

function announceNews(chat: HomeChat, before: HomeChat): void {
  const [reply, lastReply] = [replyOf(chat), replyOf(before)];
  // A reply seen for the first time has another id than the last one, so it is compared from its
  // next change on.
  if (!reply || !lastReply || reply === lastReply || reply.id !== lastReply.id) return;
  // A side chat is never the active one, but it counts as in sight because its panel is open as
  // long as it exists.
  const inSight = isKindInSight('home') && (chat.side || chat.id === useHomeChat.getState().activeId);
  for (const news of newsOf(reply, lastReply, Boolean(inSight))) announce(inSight ? news : `${chat.title}: ${news}`);
}

/** Mount this once in the workbench. */
export function useChatAnnouncements(): void {
  useEffect(
    () =>
      useHomeChat.subscribe(({ chats }, { chats: before }) => {
        // The store also reports changes that have nothing to do with chats.
        if (chats === before) return;
        for (const chat of chats) {
          const earlier = before.find(({ id }) => id === chat.id);
          // Works by identity: an update must replace the chat object, not change it in place.
          if (earlier && earlier !== chat) announceNews(chat, earlier);
        }
      }),
    [],
  );
}
