// The Home chat: every thread, the choices for the next message, and the turns that run.
import { create } from 'zustand';
import { agentHas, agentName, type AgentWith } from '#contract/agent-tools.js';
import {
  STOPPED,
  type AgentCommand,
  type ChatAccess,
  type ChatCli,
  type ChatContext,
  type ChatEvent,
  type ChatImage,
  type ChatModel,
  type ChatRequest,
  type PromptAnswer,
} from '#contract/chat.js';
import { sentenceOf } from '../../api/sentence.js';
import { toast } from '../../kit/toaster.js';
import { useAgentAccounts } from '../agent-accounts.js';
import { HOME_TAB } from '../tabs.js';
import { firstProjectListing } from '../use-project.js';
import { useWorkbench } from '../workbench.js';
import { applyChatEvent } from './apply-event.js';
import { createChatSaver, loadChatPrefs, loadChats, saveChatPrefs } from './chat-storage.js';
import { forkOf, handoffOf, sideChatOf } from './copy-chat.js';
import {
  MAX_CHATS,
  MAX_QUEUED,
  newChatId,
  type ChatPrefs,
  type EffortChoice,
  type HomeChat,
  type QueuedMessage,
} from './records.js';
import { startTurn, type ChatProject, type TurnInput } from './start-turn.js';

/** These come many times a second, so their saves are gathered. */
const FREQUENT_EVENTS: readonly ChatEvent['type'][] = ['text', 'thinking', 'usage'];

/** Why an action did nothing, as one sentence for the user; null when it went through. */
type Refusal = string | null;

/** What a turn that the user did not start just now takes in place of the current choices. */
type Overrides = { [Name in 'cli' | 'model' | 'effort' | 'access']?: ChatPrefs[Name] | undefined };

export interface HomeChatStore extends ChatPrefs {
  /** The one that was started or made last comes first. */
  chats: readonly HomeChat[];
  /** Null shows the empty Home screen. */
  activeId: string | null;
  /** What the agents have reported since the page loaded. */
  acpModels: Partial<Record<ChatCli, ChatModel[]>>;
  acpCommands: Partial<Record<ChatCli, AgentCommand[]>>;

  setAgent: (cli: ChatCli, model: string) => void;
  setEffort: (effort: EffortChoice) => void;
  setAccess: (access: ChatAccess) => void;
  /** An empty id goes back to the agent's own login. */
  setAccount: (agent: AgentWith<'accountVariable'>, accountId: string) => void;

  newChat: () => void;
  select: (chatId: string) => void;
  remove: (chatId: string) => void;
  /** To the active chat, or to a new one. */
  send: (text: string, project: ChatProject | null, images?: ChatImage[], context?: ChatContext[]) => void;
  /** To a chat that need not be the active one, with its own agent and model. */
  sendTo: (chatId: string, text: string) => void;
  /** Stops the active chat's turn and holds back its follow-ups. */
  stop: () => void;
  stopChat: (chatId: string) => void;
  answerPrompt: (chatId: string, promptId: string, answer: PromptAnswer) => Promise<void>;
  apply: (event: ChatEvent) => void;

  enqueue: (text: string, images?: ChatImage[], context?: ChatContext[]) => Refusal;
  editQueued: (chatId: string, itemId: string, text: string) => void;
  /** Keeps a follow-up from being sent while the user edits it. Null lets it go. */
  holdQueued: (chatId: string, itemId: string | null) => void;
  removeQueued: (chatId: string, itemId: string) => void;
  resumeQueue: (chatId: string) => void;

  forkChat: (chatId: string, messageId: string) => Refusal;
  handoff: (chatId: string, cli: ChatCli) => Refusal;
  /** Answers the id of the new side chat. */
  openSide: (chatId: string) => string | null;
}

export const findChat = ({ chats }: Pick<HomeChatStore, 'chats'>, chatId: string | null): HomeChat | undefined =>
  chats.find(chat => chat.id === chatId);

/** An account that was removed since it was chosen gives way to the default login, which the composer then shows. */
function accountOf(cli: ChatCli, chosen: ChatPrefs['accounts']): string | undefined {
  const { accounts, loaded, error } = useAgentAccounts.getState();
  const id = agentHas(cli, 'accountVariable') ? chosen[cli] : undefined;
  return loaded && !error && !accounts.some(account => account.id === id) ? undefined : id;
}

const saver = createChatSaver((): readonly HomeChat[] => useHomeChat.getState().chats);

export const useHomeChat = create<HomeChatStore>()((set, get) => {
  const chatOf = (chatId: string | null) => findChat(get(), chatId);
  const reportFailure = (error: unknown) => void toast.error(sentenceOf(error));

  /** The first messages that wait for the projects, by their chats. The main process knows nothing of them yet. */
  const heldBack = new Map<string, ChatRequest>();

  function choose(prefs: Partial<ChatPrefs>) {
    set(prefs);
    saveChatPrefs(get());
  }

  function change(chatId: string, patchOf: (chat: HomeChat) => Partial<HomeChat>, save = saver.saveChats) {
    set(({ chats }) => ({ chats: chats.map(chat => (chat.id === chatId ? { ...chat, ...patchOf(chat) } : chat)) }));
    save();
  }

  function putFirst(first: HomeChat) {
    set(({ chats }) => ({ chats: [first, ...chats.filter(chat => chat.id !== first.id)].slice(0, MAX_CHATS) }));
    saver.saveChats();
  }

  function showCopy(copy: HomeChat): Refusal {
    putFirst(copy);
    get().select(copy.id);
    return null;
  }

  const failTurn = (chatId: string, error: string) => get().apply({ chatId, type: 'done', ok: false, error });

  function sendRequest(request: ChatRequest) {
    window.qv.chat.send(request).catch((error: unknown) => failTurn(request.chatId, sentenceOf(error)));
  }

  /** A chat that is started before the projects are listed belongs to the one that then becomes current. */
  async function sendAfter(listing: Promise<void>, request: ChatRequest) {
    const { chatId } = request;
    heldBack.set(chatId, request);
    await listing;
    const current = useWorkbench.getState().project;
    const project = current && { uniqId: current.uniqId, name: current.name };
    if (project) change(chatId, () => ({ projectUniqId: project.uniqId, projectName: project.name }));
    if (heldBack.get(chatId) !== request) return;
    heldBack.delete(chatId);
    sendRequest({ ...request, project });
  }

  /** Answers the id of the chat, which is new when none was given. */
  function runChatTurn(existing: HomeChat | undefined, input: TurnInput, overrides: Overrides = {}) {
    if (existing?.running) return existing.id;
    const prefs = get();
    const { cli = prefs.cli, model = prefs.model, effort = prefs.effort, access = prefs.access } = overrides;
    const { chat, request } = startTurn(existing, input, { cli, model, effort, access, account: accountOf(cli, prefs.accounts) });
    putFirst(chat);
    const listing = request.project ? null : firstProjectListing();
    if (listing) void sendAfter(listing, request);
    else sendRequest(request);
    return chat.id;
  }

  /** The follow-up that the user is editing. */
  let heldId: string | null = null;

  function drainChatQueue(chatId: string) {
    const chat = chatOf(chatId);
    const [next, ...queue] = chat?.queue ?? [];
    if (!chat || !next || chat.running || chat.queuePaused || next.id === heldId) return;
    if (next.imagesLost) {
      change(chatId, () => ({ queue }));
      toast.warning(
        'A queued message was removed because its images did not survive the restart. Send it again with the images.',
      );
      drainChatQueue(chatId);
    } else runChatTurn({ ...chat, queue }, next, { cli: chat.cli, model: chat.model, effort: next.effort, access: next.access });
  }

  return {
    ...loadChatPrefs(),
    chats: loadChats(),
    activeId: null,
    acpModels: {},
    acpCommands: {},

    setAgent: (cli, model) => choose({ cli, model }),
    setEffort: effort => choose({ effort }),
    setAccess: access => choose({ access }),
    setAccount(agent, accountId) {
      const { [agent]: _, ...others } = get().accounts;
      choose({ accounts: accountId ? { ...others, [agent]: accountId } : others });
    },

    newChat: () => set({ activeId: null }),
    select(chatId) {
      const chat = chatOf(chatId);
      set({ activeId: chatId, ...(chat && { cli: chat.cli, model: chat.model }) });
    },
    remove(chatId) {
      if (chatOf(chatId)?.running) get().stopChat(chatId);
      window.qv.chat.forget(chatId).catch(reportFailure);
      set(({ chats, activeId }) => ({
        chats: chats.filter(chat => chat.id !== chatId),
        activeId: activeId === chatId ? null : activeId,
      }));
      saver.saveChats();
    },

    send: (text, project, images, context) =>
      set({ activeId: runChatTurn(chatOf(get().activeId), { text, project, images, context }) }),
    sendTo(chatId, text) {
      const chat = chatOf(chatId);
      if (chat) runChatTurn(chat, { text }, { cli: chat.cli, model: chat.model });
    },
    stop() {
      const chat = chatOf(get().activeId);
      if (!chat) return;
      change(chat.id, ({ queue }) => ({ queuePaused: queue.length > 0 }));
      get().stopChat(chat.id);
    },
    stopChat(chatId) {
      if (heldBack.delete(chatId)) failTurn(chatId, STOPPED);
      else window.qv.chat.stop(chatId).catch(reportFailure);
    },

    async answerPrompt(chatId, promptId, answer) {
      try {
        if (await window.qv.chat.answer(chatId, promptId, answer)) return;
        get().apply({ chatId, type: 'prompt-closed', promptId, outcome: 'expired' });
        toast.info('This request is no longer waiting for an answer.');
      } catch (error) {
        reportFailure(error);
      }
    },

    apply({ chatId, ...event }) {
      const chat = chatOf(chatId);
      if (!chat) return;
      if (event.type === 'commands') {
        set(({ acpCommands }) => ({ acpCommands: { ...acpCommands, [event.cli]: event.commands } }));
        return;
      }
      if (event.type === 'session' && event.models?.length)
        set(({ acpModels }) => ({ acpModels: { ...acpModels, [chat.cli]: event.models } }));
      const save = FREQUENT_EVENTS.includes(event.type) ? saver.scheduleSaveChats : saver.saveChats;
      change(chatId, () => applyChatEvent(chat, event, new Date().toISOString()), save);
      if (event.type === 'done' && event.ok) drainChatQueue(chatId);
    },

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
      drainChatQueue(chatId);
    },
    removeQueued: (chatId, itemId) =>
      change(chatId, chat => {
        const queue = chat.queue.filter(item => item.id !== itemId);
        return { queue, queuePaused: chat.queuePaused && queue.length > 0 };
      }),
    resumeQueue(chatId) {
      change(chatId, () => ({ queuePaused: false }));
      drainChatQueue(chatId);
    },

    forkChat(chatId, messageId) {
      const chat = chatOf(chatId);
      if (!chat || chat.running) return 'Wait for the reply to finish before forking.';
      const index = chat.messages.findIndex(({ id, role }) => id === messageId && role === 'user');
      return index < 0 ? 'Pick one of your messages to fork from.' : showCopy(forkOf(chat, index));
    },
    handoff(chatId, cli) {
      const chat = chatOf(chatId);
      if (!chat || chat.running) return 'Wait for the reply to finish before handing the chat over.';
      return chat.cli === cli ? 'This chat already uses that agent.' : showCopy(handoffOf(chat, cli));
    },
    openSide(chatId) {
      const chat = chatOf(chatId);
      if (!chat) return null;
      const side = sideChatOf(chat);
      set(({ chats }) => ({ chats: [side, ...chats] }));
      return side.id;
    },
  };
});

/** Writes what has streamed in since the last save; for the end of the page. */
export const { flushChats } = saver;

/** Brings the Home tab to the front, and in it that chat if it still exists. */
export function openHomeChat(chatId?: string): void {
  useWorkbench.getState().openTab(HOME_TAB);
  const store = useHomeChat.getState();
  if (chatId && findChat(store, chatId)) store.select(chatId);
}
