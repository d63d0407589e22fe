// The records of the Home chat: its threads, their messages and the choices for the next message.
import type { AgentWith } from '#contract/agent-tools.js';
import type {
  ChatAccess,
  ChatCli,
  ChatContext,
  ChatEffort,
  ChatImage,
  ChatUsage,
  ContextSource,
  NamedRecord,
  PromptOutcome,
  PromptQuestion,
  ToolStatus,
} from '#contract/chat.js';
import type { Source } from '#contract/data.js';

export const MAX_CHATS = 50;
export const MAX_TITLE_CHARS = 60;
export const MAX_CHAT_MESSAGES = 200;
export const MAX_QUEUED = 10;

/** If it is empty, the agent chooses the effort. */
export type EffortChoice = ChatEffort | '';

export interface ChatPrefs {
  cli: ChatCli;
  /** The empty text stands for the agent's default model. */
  model: string;
  effort: EffortChoice;
  access: ChatAccess;
  /** The saved account of each agent. Without an entry, the agent uses its own login. */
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
  record?: NamedRecord | undefined;
  source?: Source | undefined;
  detail: string;
}

export interface QuestionPrompt {
  kind: 'question';
  questions: PromptQuestion[];
}

/** A card by which the agent asks for a permission, or asks a question. */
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
  /** When the turn started, as an ISO time, like all times here. */
  at: string;
  /** This is the reply of the running turn. */
  pending?: boolean;
  /** The agent is thinking, and has written nothing since. */
  thinking?: boolean;
  error?: string | null;
  /** Claude Code reports the total of the whole session, so the costs of turns must not be added up. */
  costUsd?: number | null;
  doneAt?: string | undefined;
}

/** Something that the user has picked on another screen for the next message. */
export interface ContextChip {
  id: string;
  source: ContextSource;
  label: string;
  text: string;
}

/** A message that waits for the end of the running reply, with the choices that were made when it was written. */
export interface QueuedMessage {
  id: string;
  text: string;
  imageCount: number;
  /** Images are never stored, so they are lost at a restart. */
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
  /** Chats of earlier versions have none. For them, the project's server is used. */
  projectSource: Source | null;
  /** The login of the thread's agent. Opening another thread must not change it. Empty for the agent's own login. */
  account?: string | undefined;
  /** The agent's own session, which the next turn continues. */
  sessionId: string | null;
  running: boolean;
  updatedAt: string;
  /** The messages, oldest first. */
  messages: readonly ChatMessage[];
  queue: readonly QueuedMessage[];
  queuePaused: boolean;
  /** The chat before its running turn, as long as that turn's message comes from the queue and has not reached the agent. */
  beforeTurn?: HomeChat | undefined;
  usage?: ChatUsage | undefined;
  /** The conversation that a copied chat sends along until it has a session of its own. */
  seed?: string | undefined;
  /** The Claude Code session that the next turn forks. */
  forkFrom?: string | undefined;
  /** A side chat is neither listed nor stored. */
  side?: boolean;
}

/** Returns an id for a chat, a message or a follow-up. */
export const newChatId = (): string => crypto.randomUUID().replaceAll('-', '').slice(0, 20);
