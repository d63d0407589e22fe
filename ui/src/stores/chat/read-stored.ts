// Reads the chats and choices of earlier runs. Only values with the wrong form are dropped.
import { ACCOUNT_ID_PATTERN } from '#contract/accounts.js';
import { agentHas } from '#contract/agent-tools.js';
import {
  CHAT_EFFORTS,
  CONTEXT_SOURCES,
  isChatCli,
  STOPPED,
  type ChatAccess,
  type ChatContext,
  type ChatUsage,
} from '#contract/chat.js';
import { isSource } from '#contract/data.js';
import { isRecord, listOf, numberOf, recordOf, textOf } from '#contract/values.js';
import { settled } from './apply-event.js';
import { type ChatMessage, type ChatPrefs, type HomeChat, type MessagePart, type QueuedMessage } from './records.js';

const EFFORTS = ['', ...CHAT_EFFORTS] as const;
const ACCESS_MODES: readonly ChatAccess[] = ['full', 'read', 'ask'];
const DEFAULT_CHAT_PREFS: ChatPrefs = { cli: 'claude', model: '', effort: '', access: 'full', accounts: {} };

const oneOf = <T>(allowed: readonly T[], value: unknown) => allowed.find(candidate => candidate === value);
const areTexts = (...values: unknown[]) => values.every(value => typeof value === 'string');
const isListOf = (value: unknown, fits: (item: Record<string, unknown>) => boolean) =>
  Array.isArray(value) && value.every(item => fits(recordOf(item)));

export function readChatPrefs(stored: unknown): ChatPrefs {
  const { cli, model, effort, access, accounts } = recordOf(stored);
  if (!isChatCli(cli)) return DEFAULT_CHAT_PREFS;
  const valid = Object.entries(recordOf(accounts)).filter(
    ([agent, id]) => agentHas(agent, 'accountVariable') && ACCOUNT_ID_PATTERN.test(textOf(id)),
  );
  return {
    cli,
    model: textOf(model),
    effort: oneOf(EFFORTS, effort) ?? '',
    access: oneOf(ACCESS_MODES, access) ?? 'full',
    accounts: Object.fromEntries(valid),
  };
}

function isPrompt(stored: unknown): boolean {
  const { kind, tool, description, target, detail, questions } = recordOf(stored);
  if (kind === 'approval') return areTexts(tool, description, target ?? '', detail);
  const isOption = (option: Record<string, unknown>) => areTexts(option['label'], option['description']);
  return (
    kind === 'question' &&
    isListOf(questions, ({ question, header, options }) => areTexts(question, header) && isListOf(options, isOption))
  );
}

function isPart(stored: unknown): stored is MessagePart {
  const { kind, text, id, name, status, output, prompt, state, answer } = recordOf(stored);
  if (kind === 'tool') return areTexts(id, name, output ?? '') && oneOf(['running', 'done', 'error'], status) !== undefined;
  if (kind === 'prompt') return areTexts(id, state, answer ?? '') && isPrompt(prompt);
  return (kind === 'text' || kind === 'notice') && areTexts(text);
}

function readMessage(stored: unknown): ChatMessage | undefined {
  const { id, role, parts, at, pending, error, costUsd, doneAt } = recordOf(stored);
  if (typeof id !== 'string' || (role !== 'user' && role !== 'assistant')) return undefined;
  return settled({
    id,
    role,
    parts: listOf(parts).filter(isPart),
    at: textOf(at),
    // The turn has ended with the page. Without this, half an answer would look complete.
    error: pending === true ? STOPPED : textOf(error) || null,
    costUsd: numberOf(costUsd),
    doneAt: textOf(doneAt) || undefined,
  });
}

function isContext(stored: unknown): stored is ChatContext {
  const { source, label, text } = recordOf(stored);
  return oneOf(CONTEXT_SOURCES, source) !== undefined && areTexts(label ?? '', text);
}

function readQueued(stored: unknown): QueuedMessage | undefined {
  const { id, text, imageCount, context, effort, access } = recordOf(stored);
  if (typeof id !== 'string' || typeof text !== 'string') return undefined;
  const count = numberOf(imageCount) ?? 0;
  return {
    id,
    text,
    imageCount: count,
    imagesLost: count > 0,
    context: Array.isArray(context) ? context.filter(isContext) : undefined,
    effort: oneOf(EFFORTS, effort),
    access: oneOf(ACCESS_MODES, access),
  };
}

const readUsage = ({ inputTokens, outputTokens, cacheRead, contextWindow }: Record<string, unknown>): ChatUsage => ({
  inputTokens: numberOf(inputTokens),
  outputTokens: numberOf(outputTokens),
  cacheRead: numberOf(cacheRead),
  contextWindow: numberOf(contextWindow),
});

export function readChat(stored: unknown): HomeChat | undefined {
  const chat = recordOf(stored);
  const { id, cli, messages, usage, side, projectSource } = chat;
  if (typeof id !== 'string' || !isChatCli(cli) || !Array.isArray(messages) || side) return undefined;
  const queue = listOf(chat['queue']).flatMap(item => readQueued(item) ?? []);
  return {
    id,
    title: textOf(chat['title']),
    cli,
    model: textOf(chat['model']),
    projectUniqId: textOf(chat['projectUniqId']) || null,
    projectName: textOf(chat['projectName']) || null,
    projectSource: isSource(projectSource) ? projectSource : null,
    account: typeof chat['account'] === 'string' ? chat['account'] : undefined,
    sessionId: textOf(chat['sessionId']) || null,
    running: false,
    updatedAt: textOf(chat['updatedAt']),
    messages: messages.flatMap(message => readMessage(message) ?? []),
    queue,
    // After a restart, nothing is sent until the user says so.
    queuePaused: queue.length > 0,
    usage: isRecord(usage) ? readUsage(usage) : undefined,
    seed: textOf(chat['seed']) || undefined,
    forkFrom: textOf(chat['forkFrom']) || undefined,
  };
}
