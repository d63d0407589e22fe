// What the user writes while a reply runs waits in the chat's queue, and goes out by itself once the reply has ended.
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
   * All at once, also one that the user has begun to change, and before the queue goes on. Later the text would arrive while the
   * user writes the next message.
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
    // The user has left in the middle of a change. Neither that half is sent, nor the text that was to be replaced.
    if (draftOf(followUpDraft(chatId, next.id))) return change(chatId, () => ({ queuePaused: true }));
    const problem = loginProblem(chat.account ?? '');
    if (problem) {
      change(chatId, () => ({ queuePaused: true }));
      toast.error(problem);
      return;
    }
    const { cli, model, account } = chat;
    runTurn({ ...chat, queue }, next, { cli, model, account, effort: next.effort, access: next.access });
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
