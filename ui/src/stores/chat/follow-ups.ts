// Messages that the user writes during a reply. They wait in the chat's queue, and are sent when the reply has ended.
import { agentHas, agentName } from '#contract/agent-tools.js';
import { toast } from '../../kit/toaster.js';
import { discardDraft, draftOf } from '../drafts.js';
import type { ChatStore, FollowUpActions } from './chat-store.js';
import { MAX_QUEUED, newChatId, type QueuedMessage } from './records.js';
import { takeBackIntoMessage } from './take-back.js';
import { followUpDraft } from './thread-drafts.js';
import { loginProblem, type RunTurn } from './turns.js';

const IMAGES_LOST =
  'What was queued with images is back in the message box, for you to attach them again: they did not survive the restart.';

export function createFollowUps({ get, chatOf, change }: ChatStore, runTurn: RunTurn) {
  /** The id of the follow-up that the user is editing. */
  let heldId: string | null = null;

  /**
   * Returns follow-ups without their images to the message box. That happens for all of them at once, before the queue continues:
   * later, the user may already be writing the next message.
   */
  function takeBackWithoutImages(chatId: string): void {
    const lost = chatOf(chatId)?.queue.filter(({ imagesLost }) => imagesLost) ?? [];
    if (lost.length === 0) return;
    const changedText = ({ id }: QueuedMessage) => draftOf(followUpDraft(chatId, id))?.value as string | undefined;
    takeBackIntoMessage(
      chatId,
      lost.map(item => ({ ...item, text: changedText(item) || item.text })),
    );
    for (const { id } of lost) actions.removeQueued(chatId, id);
    toast.warning(IMAGES_LOST);
  }

  function sendNext(chatId: string): void {
    const chat = chatOf(chatId);
    const [next, ...queue] = chat?.queue ?? [];
    if (!chat || !next || chat.running || chat.queuePaused || next.id === heldId) return;
    // The user has left while editing this follow-up. Neither the half-written text is sent, nor the old one.
    if (draftOf(followUpDraft(chatId, next.id))) return change(chatId, () => ({ queuePaused: true }));
    const problem = loginProblem(chat.account ?? '');
    if (problem) {
      change(chatId, () => ({ queuePaused: true }));
      toast.error(problem);
      return;
    }
    const { cli, model, account } = chat;
    runTurn({ ...chat, queue, beforeTurn: chat }, next, { cli, model, account, effort: next.effort, access: next.access });
  }

  const actions: FollowUpActions = {
    enqueue(text, images, context) {
      const { activeId, effort, access } = get();
      const chat = chatOf(activeId);
      if (!chat) return 'Start a chat before queuing a follow-up.';
      if (chat.queue.length >= MAX_QUEUED)
        return `The queue is full (${MAX_QUEUED} follow-ups). Wait for one to send or remove one.`;
      if (access === 'ask' && agentHas(chat.cli, 'neverAsks'))
        return `${agentName(chat.cli)} cannot ask before changes. Pick full or read-only access for this follow-up.`;
      const item: QueuedMessage = { id: newChatId(), text, imageCount: images?.length ?? 0, images, effort, access };
      if (context?.length) item.context = context;
      change(chat.id, ({ queue }) => ({ queue: [...queue, item] }));
      return null;
    },
    editQueued: (chatId, itemId, text) =>
      change(chatId, ({ queue }) => ({ queue: queue.map(item => (item.id === itemId ? { ...item, text } : item)) })),
    holdQueued(chatId, itemId) {
      heldId = itemId;
      sendNext(chatId);
    },
    removeQueued(chatId, itemId) {
      discardDraft(followUpDraft(chatId, itemId));
      change(chatId, chat => {
        const queue = chat.queue.filter(item => item.id !== itemId);
        return { queue, queuePaused: chat.queuePaused && queue.length > 0 };
      });
    },
    resumeQueue(chatId) {
      takeBackWithoutImages(chatId);
      change(chatId, () => ({ queuePaused: false }));
      sendNext(chatId);
    },
  };
  return { sendNext, actions };
}
