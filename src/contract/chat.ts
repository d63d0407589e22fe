import { agentHas, agentName, agentsWith, type AgentWith } from './agent-tools.js';
import { push, record, request, text } from './channel.js';
import type { Source } from './data.js';

export const CHAT_CLIS = agentsWith('chat');
export type ChatCli = AgentWith<'chat'>;
/** The agents that speak the Agent Client Protocol. */
export const ACP_CLIS = agentsWith('acp');
export type AcpCli = AgentWith<'acp'>;

export const isAcpCli = (cli: unknown): cli is AcpCli => agentHas(cli, 'acp');
export const isChatCli = (cli: unknown): cli is ChatCli => agentHas(cli, 'chat');

export const CHAT_EFFORTS = ['low', 'medium', 'high'] as const;
export type ChatEffort = (typeof CHAT_EFFORTS)[number];
/** With "ask", the user has to allow each change. */
export type ChatAccess = 'full' | 'ask' | 'read';
/** Why the agent cannot have this access, or null when it can. */
export const accessProblem = (cli: string, access: string): string | null =>
  access === 'ask' && agentHas(cli, 'neverAsks')
    ? `${agentName(cli)} cannot ask before changes. Pick Full access or Read only.`
    : null;
/** The error of a turn that the user has stopped. */
export const STOPPED = 'Stopped.';

export const CONTEXT_SOURCES = ['terminal', 'diff', 'file', 'preview'] as const;
export type ContextSource = (typeof CONTEXT_SOURCES)[number];
export const CHAT_IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'] as const;
export type ChatImageType = (typeof CHAT_IMAGE_TYPES)[number];

// The page checks a request against these limits before it sends it, and the main process checks it again.
export const CHAT_ID_PATTERN = /^[A-Za-z0-9_-]{1,64}$/;
export const MAX_PROMPT_CHARS = 20_000;
export const WRONG_PROMPT_LENGTH = `Write a message of at most ${MAX_PROMPT_CHARS} characters.`;
export const MAX_HISTORY_CHARS = 12_000;
export const MAX_CHAT_IMAGES = 4;
export const MAX_CHAT_IMAGE_BYTES = 5 * 1024 * 1024;
export const WRONG_IMAGE_TYPE = 'Images must be PNG, JPEG, GIF or WebP.';
export const WRONG_IMAGE_SIZE = 'Each image must be at most 5 MB.';
export const MAX_CONTEXT_ITEMS = 8;
/** The characters of all context items together. */
export const MAX_CONTEXT_CHARS = 12_000;
export const MAX_CONTEXT_LABEL_CHARS = 120;
export const MAX_ANSWER_CHARS = 1000;
export const MAX_FILE_QUERY_CHARS = 200;
export const MAX_FILE_RESULTS = 20;

/** A tool of the bridge has this before its name in a `tool` event and on a card, whichever agent calls it. */
export const BRIDGE_TOOL_PREFIX = 'mcp__quorvel__';

export interface ChatImage {
  type: ChatImageType;
  /** The picture as Base64, without a data URL's prefix. */
  data: string;
}

export interface ChatContext {
  source: ContextSource;
  label?: string | undefined;
  text: string;
}

/** One message of the user, which starts a turn. */
export interface ChatRequest {
  chatId: string;
  cli: ChatCli;
  /** The text may be empty only beside images or context. */
  text: string;
  access: ChatAccess;
  /** A model or an effort that the agent cannot take is left out without a message. */
  model?: string | undefined;
  effort?: string | undefined;
  /** The agent's own session to continue, from an earlier `session` or `done` event. */
  resume?: string | undefined;
  /** The turn continues a copy of the session `resume`. Few agents can do that. */
  fork?: boolean | undefined;
  /** The conversation so far, for a new session: that of another chat, or of this one in case `resume` no longer exists. */
  history?: string | undefined;
  project?: { uniqId: string; name: string; source?: Source | undefined } | null | undefined;
  images?: ChatImage[] | undefined;
  context?: ChatContext[] | undefined;
  /** The id of a saved account of Claude Code or Codex. */
  account?: string | undefined;
}

export interface ChatModel {
  value: string;
  label: string;
}

/** Claude Code is missing here, since the page knows its models. */
export interface ChatModelLists {
  codex: ChatModel[];
  /** What each agent reported in its last turn. */
  acp: Record<AcpCli, ChatModel[]>;
}

/** A slash command that runs inside the agent. */
export interface AgentCommand {
  name: string;
  description: string;
  hint: string | null;
}

export interface PromptQuestion {
  /** Unique within its card, and the key of its answer. */
  question: string;
  header: string;
  options: { label: string; description: string }[];
  multiSelect: boolean;
}

export type PromptDecision = 'allow' | 'always' | 'deny';
/** A question card takes an answer for every question, or "deny" to skip it. */
export type PromptAnswer = { decision: PromptDecision } | { answers: Record<string, string> };
export type PromptOutcome = 'allowed' | 'always' | 'denied' | 'answered' | 'expired';

/** The record that a tool call names, such as the task 12. */
export interface NamedRecord {
  kind: 'Task' | 'Wiki page' | 'Sprint' | 'Epic' | 'Project';
  id: string;
}

/** A card that waits for the user. */
export interface PendingPrompt {
  chatId: string;
  promptId: string;
  kind: 'approval' | 'question';
  tool: string;
  description: string;
  target: string | null;
  /** When the card came up, as an ISO time in UTC. */
  at: string;
}

export type ToolStatus = 'running' | 'done' | 'error';

/** A null means that the agent has not reported the value, so the last one holds. */
export interface ChatUsage {
  inputTokens: number | null;
  outputTokens: number | null;
  cacheRead: number | null;
  contextWindow: number | null;
}

/** What happens in a turn. Each turn has exactly one `done`; only `prompt-closed` and `commands` can follow it. */
export type TurnEvent =
  | { type: 'session'; sessionId: string; model?: string; models?: ChatModel[] }
  /** A `whole` text is a complete message and starts a new block; any other continues the text that is streaming. */
  | { type: 'text'; delta: string; whole?: true }
  | { type: 'thinking' }
  /** The first event of an id introduces the call. Later ones update its status and whatever else they carry, the name too. */
  | { type: 'tool'; id: string; status: ToolStatus; name?: string; input?: unknown; output?: string }
  | ({ type: 'usage' } & ChatUsage)
  /** A line that is not the agent's text: a retry, a plan, a fallback. */
  | { type: 'notice'; text: string }
  | { type: 'commands'; cli: AcpCli; commands: AgentCommand[] }
  | {
      type: 'prompt';
      promptId: string;
      kind: 'approval';
      tool: string;
      description: string;
      target: string | null;
      record?: NamedRecord;
      /** The server that the call names. */
      source?: Source;
      /** The call's input, which is cut when it is long. */
      detail: string;
    }
  | { type: 'prompt'; promptId: string; kind: 'question'; questions: PromptQuestion[] }
  | { type: 'prompt-closed'; promptId: string; outcome: PromptOutcome; answer?: string }
  /** `costUsd` is the total of the whole session so far, so the costs of turns must not be added up. */
  | { type: 'done'; ok: boolean; error: string | null; sessionId?: string; costUsd?: number | null };

export type ChatEvent = { chatId: string } & TurnEvent;

export interface ProjectFiles {
  /** Whether the project has a code folder. */
  folder: boolean;
  /** Paths within the code folder, the best match first. */
  files: string[];
}

export const chat = {
  /** Resolves once the agent has started. If the request is refused, the call fails and no event follows. */
  send: request('chat:send', record).as<(request: ChatRequest) => { ok: true }>(),
  /** False when the chat has no turn that runs. */
  stop: request('chat:stop', text).as<(chatId: string) => boolean>(),
  /** False when the card no longer waits. Fails when the answer does not fit it. */
  answer: request('chat:answer', text, text, record).as<(chatId: string, promptId: string, answer: PromptAnswer) => boolean>(),
  prompts: request('chat:prompts').as<() => PendingPrompt[]>(),
  /** Forgets what the user has always allowed in this chat. */
  forget: request('chat:forget', text).as<(chatId: string) => void>(),
  files: request('chat:files', text, text).as<(projectKey: string, query: string) => ProjectFiles>(),
  models: request('chat:models', text).as<(codexAccount?: string) => ChatModelLists>(),
  onEvent: push('chat:event').of<ChatEvent>(),
};
