// The state and the actions of the Home chat's store, and how its parts change a thread.
import { agentHas, type AgentWith } from '#contract/agent-tools.js';
import type {
  AgentCommand,
  ChatAccess,
  ChatCli,
  ChatContext,
  ChatEvent,
  ChatImage,
  ChatModel,
  PromptAnswer,
} from '#contract/chat.js';
import { sentenceOf } from '../../api/sentence.js';
import { toast } from '../../kit/toaster.js';
import { hasDraftsOf } from '../drafts.js';
import type { ChatSaver } from './chat-storage.js';
import { MAX_CHATS, type ChatPrefs, type EffortChoice, type HomeChat } from './records.js';
import type { ChatProject } from './start-turn.js';

/** Why an action did nothing, as a sentence for the user; null if it succeeded. */
export type Refusal = string | null;

/** What the user has chosen for the next message. */
export interface ChoiceActions {
  setAgent: (cli: ChatCli, model: string) => void;
  setEffort: (effort: EffortChoice) => void;
  setAccess: (access: ChatAccess) => void;
  /** Also applies to the open thread, whose conversation that account gets. An empty id stands for the agent's own login. */
  setAccount: (agent: AgentWith<'accountVariable'>, accountId: string) => void;
}

export interface ThreadActions {
  newChat: () => void;
  select: (chatId: string) => void;
  remove: (chatId: string) => void;
  forkChat: (chatId: string, messageId: string) => Refusal;
  handoff: (chatId: string, cli: ChatCli) => Refusal;
  /** Returns the id of the new side chat. */
  openSide: (chatId: string) => string | null;
}

export interface TurnActions {
  /** Sends a message to the active chat, or begins a new one with it. */
  send: (text: string, project: ChatProject | null, images?: ChatImage[], context?: ChatContext[]) => Refusal;
  /** Sends a message to any chat, with that chat's own agent and model. */
  sendTo: (chatId: string, text: string) => void;
  /** Stops the active chat's turn. Its follow-ups wait. */
  stop: () => void;
  stopChat: (chatId: string) => void;
  answerPrompt: (chatId: string, promptId: string, answer: PromptAnswer) => Promise<void>;
  apply: (event: ChatEvent) => void;
}

export interface FollowUpActions {
  enqueue: (text: string, images?: ChatImage[], context?: ChatContext[]) => Refusal;
  editQueued: (chatId: string, itemId: string, text: string) => void;
  /** Keeps a follow-up from being sent while the user edits it. Null ends this. */
  holdQueued: (chatId: string, itemId: string | null) => void;
  removeQueued: (chatId: string, itemId: string) => void;
  resumeQueue: (chatId: string) => void;
}

export interface HomeChatStore extends ChatPrefs, ChoiceActions, ThreadActions, TurnActions, FollowUpActions {
  /** The chat that was last started or created comes first. */
  chats: readonly HomeChat[];
  /** The id of the open chat. Null shows the empty Home screen. */
  activeId: string | null;
  /** The models that the agents have reported since the page was loaded. */
  acpModels: Partial<Record<ChatCli, ChatModel[]>>;
  acpCommands: Partial<Record<ChatCli, AgentCommand[]>>;
}

export const findChat = ({ chats }: Pick<HomeChatStore, 'chats'>, chatId: string | null): HomeChat | undefined =>
  chats.find(chat => chat.id === chatId);

/** The saved account for an agent's next message, or the empty text. A thread keeps its own; others use the last chosen one. */
export function accountFor({ accounts, chats, activeId }: HomeChatStore, cli: ChatCli): string {
  const open = findChat({ chats }, activeId);
  const ofThread = open?.cli === cli ? open.account : undefined;
  const chosen = agentHas(cli, 'accountVariable') ? accounts[cli] : undefined;
  return ofThread ?? chosen ?? '';
}

/** An agent is working in the chat, or the user has written something that was not sent yet. */
const isInUse = ({ id, running, queue }: HomeChat) => running || queue.length > 0 || hasDraftsOf(`thread ${id}`);

type Get = () => HomeChatStore;
type Set = (change: Partial<HomeChatStore> | ((state: HomeChatStore) => Partial<HomeChatStore>)) => void;

/** The store as its parts use it. */
export type ChatStore = ReturnType<typeof createChatStore>;

export function createChatStore(get: Get, set: Set, saver: ChatSaver) {
  return {
    get,
    set,
    saver,
    chatOf: (chatId: string | null) => findChat(get(), chatId),
    change(chatId: string, patchOf: (chat: HomeChat) => Partial<HomeChat>, save = saver.saveChats): void {
      set(({ chats }) => ({ chats: chats.map(chat => (chat.id === chatId ? { ...chat, ...patchOf(chat) } : chat)) }));
      save();
    },
    /** Moves a chat to the top, or adds a new one there. If there are too many, the last one goes that is neither open nor in use. */
    putFirst(first: HomeChat): void {
      const { chats, activeId } = get();
      const all = [first, ...chats.filter(chat => chat.id !== first.id)];
      const stored = all.filter(chat => !chat.side); // side chats do not count
      const canGo = (chat: HomeChat) => chat !== first && chat.id !== activeId && !isInUse(chat);
      const dropped = stored.length > MAX_CHATS && stored.findLast(canGo);
      set({ chats: all.filter(chat => chat !== dropped) });
      saver.saveChats();
    },
  };
}

export const reportFailure = (error: unknown) => void toast.error(sentenceOf(error));
