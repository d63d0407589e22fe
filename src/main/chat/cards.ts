// The cards by which a chat's agent asks the user for a permission or an answer. Each is closed exactly once.
import { MAX_ANSWER_CHARS, type NamedRecord, type PendingPrompt, type PromptOutcome } from '../../contract/chat.js';
import { isSource } from '../../contract/data.js';
import type { NotificationInput } from '../../contract/notify.js';
import { cut, shorten } from '../../contract/text.js';
import { recordOf } from '../../contract/values.js';
import { answersTo, MAX_DESCRIPTION_CHARS, MAX_LABEL_CHARS, type AskedQuestion } from './questions.js';
import type { ChatTurn } from './turn.js';

const PROMPT_ID_PATTERN = /^[A-Za-z0-9_-]{1,80}$/;
const APPROVAL_TIMEOUT_MS = 10 * 60 * 1000;
const MAX_DETAIL_CHARS = 1500;
const MAX_REMEMBERED_CHATS = 100;
const ATTENTION_TITLE = 'Chat needs your answer';

// The agent gets these texts.
const DENIED_MESSAGE = 'The user denied this. Do not retry it; continue without it or ask what to do instead.';
export const DECLINED_MESSAGE = 'The user declined to answer.';
const EXPIRED_MESSAGE = 'No answer from the user in time, so this was denied.';

export type PermissionResult = { behavior: 'allow'; updatedInput: object } | { behavior: 'deny'; message: string };

export interface CardRequest {
  /** The agent's own id for the request, which is unique only within its turn. */
  requestId: string;
  /** The name by which an "always" is remembered. */
  tool: string;
  input: Record<string, unknown>;
  /** If there are questions, the card asks them instead of a permission. */
  questions?: AskedQuestion[];
  description?: string;
  target?: string;
  /** Without a target, the card names this record. */
  record?: NamedRecord | undefined;
  /** Answers the agent in its protocol; with null, the card has closed without a decision. */
  reply(result: PermissionResult | null): void;
}

interface PromptEntry extends CardRequest {
  turn: ChatTurn;
  listed: PendingPrompt;
  timer: NodeJS.Timeout;
}

function detailOf(input: object): string {
  return shorten(JSON.stringify(input, null, 2), MAX_DETAIL_CHARS);
}

export type Cards = ReturnType<typeof createCards>;

export function createCards({ notify, now }: { notify: (notice: NotificationInput) => unknown; now: () => number }) {
  /** By the prompt's id, in the order in which the cards opened. */
  const pending = new Map<string, PromptEntry>();
  /** The tools for which each chat needs no card any more. The chat with the oldest such decision comes first. */
  const alwaysAllowed = new Map<string, Set<string>>();
  let generatedIds = 0;

  const cardsOf = (turn: ChatTurn) => [...pending.values()].filter(card => card.turn === turn);
  const findByRequest = (turn: ChatTurn, requestId: string) => cardsOf(turn).find(card => card.requestId === requestId);

  function settle(card: PromptEntry, result: PermissionResult | null, outcome: PromptOutcome, answer = ''): void {
    const { promptId } = card.listed;
    clearTimeout(card.timer);
    pending.delete(promptId);
    card.reply(result);
    card.turn.emit({ type: 'prompt-closed', promptId, outcome, ...(answer && { answer }) });
  }

  function openCard(turn: ChatTurn, request: CardRequest): void {
    const { requestId, tool, input, record } = request;
    const { chatId } = turn.request;
    const promptId = PROMPT_ID_PATTERN.test(requestId) && !pending.has(requestId) ? requestId : `p${now()}-${++generatedIds}`;
    const questions = request.questions?.map(({ shown }) => shown);
    const description = questions?.[0]?.question ?? cut(request.description || tool, MAX_DESCRIPTION_CHARS);
    const target = cut(request.target ?? (record ? `${record.kind} ${record.id}` : ''), MAX_LABEL_CHARS) || null;
    const kind = questions ? 'question' : 'approval';
    const card: PromptEntry = {
      ...request,
      turn,
      listed: { chatId, promptId, kind, tool, description, target, at: new Date(now()).toISOString() },
      timer: setTimeout(() => settle(card, { behavior: 'deny', message: EXPIRED_MESSAGE }, 'expired'), APPROVAL_TIMEOUT_MS),
    };
    pending.set(promptId, card);
    const named = { ...(record && { record }), ...(isSource(input['source']) && { source: input['source'] }) };
    if (questions) turn.emit({ type: 'prompt', promptId, kind: 'question', questions });
    else turn.emit({ type: 'prompt', promptId, kind: 'approval', tool, description, target, ...named, detail: detailOf(input) });
    notify({ title: ATTENTION_TITLE, body: [description, target].filter(Boolean).join(' - '), target: { view: 'home', chatId } });
  }

  function rememberAllowed(chatId: string, tool: string): void {
    const tools = alwaysAllowed.get(chatId) ?? new Set();
    alwaysAllowed.delete(chatId);
    alwaysAllowed.set(chatId, tools.add(tool));
    if (alwaysAllowed.size > MAX_REMEMBERED_CHATS) alwaysAllowed.delete(alwaysAllowed.keys().next().value!);
  }

  function answerQuestions(card: PromptEntry, questions: AskedQuestion[], { decision, answers }: Record<string, unknown>): void {
    if (decision === 'deny') return settle(card, { behavior: 'deny', message: DECLINED_MESSAGE }, 'denied');
    const pairs = answersTo(questions, answers);
    const updatedInput = { ...card.input, answers: Object.fromEntries(pairs) };
    const said = pairs.map(([, answer]) => answer).join('; ');
    settle(card, { behavior: 'allow', updatedInput }, 'answered', cut(said, MAX_ANSWER_CHARS));
  }

  function decide(card: PromptEntry, decision: unknown): void {
    if (decision === 'deny') return settle(card, { behavior: 'deny', message: DENIED_MESSAGE }, 'denied');
    if (decision !== 'allow' && decision !== 'always') throw new Error('Choose allow, always or deny.');
    if (decision === 'always') rememberAllowed(card.listed.chatId, card.tool);
    settle(card, { behavior: 'allow', updatedInput: card.input }, decision === 'always' ? 'always' : 'allowed');
  }

  return {
    /** Opens a card, unless the user has always allowed the tool in this chat, or the request has a card already. */
    askPermission(turn: ChatTurn, request: CardRequest): void {
      if (turn.isOver) return request.reply(null);
      if (!request.questions && alwaysAllowed.get(turn.request.chatId)?.has(request.tool))
        return request.reply({ behavior: 'allow', updatedInput: request.input });
      if (!findByRequest(turn, request.requestId)) openCard(turn, request);
    },

    /** False if the chat has no such card. Fails if the answer does not fit the card, which then stays open. */
    answerPrompt(chatId: string, promptId: string, answer: unknown): boolean {
      const card = pending.get(promptId);
      if (card?.listed.chatId !== chatId) return false;
      if (card.questions) answerQuestions(card, card.questions, recordOf(answer));
      else decide(card, recordOf(answer)['decision']);
      return true;
    },

    /** Closes the card of a request for which the agent no longer waits. */
    withdraw(turn: ChatTurn, requestId: string): void {
      const card = findByRequest(turn, requestId);
      if (card) settle(card, null, 'expired');
    },

    closePrompts(turn: ChatTurn): void {
      for (const card of cardsOf(turn)) settle(card, null, 'expired');
    },

    pendingPrompts: (): PendingPrompt[] => [...pending.values()].map(card => card.listed),
    forgetChat: (chatId: string): void => void alwaysAllowed.delete(chatId),
  };
}
