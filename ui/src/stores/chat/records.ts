// What the Home chat keeps: its threads, their messages and the choices for the next message.
import type { AgentWith } from '#contract/agent-tools.js';
import type {
  ChatAccess,
  ChatCli,
  ChatContext,
  ChatEffort,
  ChatImage,
  ChatUsage,
  ContextSource,
  PromptOutcome,
  PromptQuestion,
  ToolStatus,
} from '#contract/chat.js';
import type { Source } from '#contract/data.js';

export const MAX_CHATS = 50;
export const MAX_TITLE_CHARS = 60;
export const MAX_CHAT_MESSAGES = 200;
export const MAX_QUEUED = 10;

/** An empty choice leaves the effort to the agent. */
export type EffortChoice = ChatEffort | '';

export interface ChatPrefs {
  cli: ChatCli;
  /** The empty text stands for the agent's default model. */
  model: string;
  effort: EffortChoice;
  access: ChatAccess;
  /** The saved account that an agent runs under; without an entry it uses its own login. */
  accounts: Partial<Record<AgentWith<'accountVariable'>, string>>;
}

export interface ToolPart {
  kind: 'tool';
  id: string;
  name: string;
  input?: unknown;
  status: ToolStatus;
  output?: string | undefined;
}

export interface ApprovalPrompt {
  kind: 'approval';
  tool: string;
  description: string;
  target: string | null;
  source?: Source | undefined;
  detail: string;
}

export interface QuestionPrompt {
  kind: 'question';
  questions: PromptQuestion[];
}

/** A card: the agent asks for permission or puts a question. */
export interface PromptPart {
  kind: 'prompt';
  id: string;
  prompt: ApprovalPrompt | QuestionPrompt;
  state: 'pending' | PromptOutcome;
  answer?: string | undefined;
}

export type MessagePart = { kind: 'text' | 'notice'; text: string } | ToolPart | PromptPart;

export interface ChatMessage {
  id: string;
  role: 'user' | 'assistant';
  parts: readonly MessagePart[];
  /** When the turn started; ISO time, as all times here. */
  at: string;
  /** This is the reply of the running turn. */
  pending?: boolean;
  /** The agent is reasoning and has written nothing since. */
  thinking?: boolean;
  error?: string | null;
  /** Claude Code reports the total of the whole session, so the costs of turns must not be added up. */
  costUsd?: number | null;
  doneAt?: string | undefined;
}

/** What another screen has picked for the next message. */
export interface ContextChip {
  id: string;
  source: ContextSource;
  label: string;
  text: string;
}

/** A follow-up that waits for the running reply, with the choices of the moment when it was queued. */
export interface QueuedMessage {
  id: string;
  text: string;
  imageCount: number;
  /** Images are never stored, so a restart loses them. */
  images?: ChatImage[] | undefined;
  imagesLost?: boolean;
  context?: ChatContext[] | undefined;
  effort?: EffortChoice | undefined;
  access?: ChatAccess | undefined;
}

export interface HomeChat {
  id: string;
  title: string;
  cli: ChatCli;
  model: string;
  projectUniqId: string | null;
  projectName: string | null;
  /** Chats of earlier versions have none, and go by their project. */
  projectSource: Source | null;
  /** The login under which its agent runs, which a look at another thread must not change. Empty for the agent's own. */
  account?: string | undefined;
  /** The agent's own session, which the next turn resumes. */
  sessionId: string | null;
  running: boolean;
  updatedAt: string;
  /** The messages, oldest first. */
  messages: readonly ChatMessage[];
  queue: readonly QueuedMessage[];
  queuePaused: boolean;
  usage?: ChatUsage | undefined;
  /** The transcript that a copied chat sends along until it has a session of its own. */
  seed?: string | undefined;
  /** The Claude Code session that the next turn forks. */
  forkFrom?: string | undefined;
  /** A side chat is neither listed nor stored. */
  side?: boolean;
}

/** Names chats, messages and queued follow-ups. */
export const newChatId = (): string => crypto.randomUUID().replaceAll('-', '').slice(0, 20);
