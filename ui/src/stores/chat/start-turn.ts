// Starts a turn from a message of the user: returns the chat with its two new messages, and the request to the agent.
import { counted } from '#contract/counted.js';
import { agentHas } from '#contract/agent-tools.js';
import {
  MAX_HISTORY_CHARS,
  type ChatAccess,
  type ChatCli,
  type ChatContext,
  type ChatImage,
  type ChatRequest,
} from '#contract/chat.js';
import { cut, cutStart } from '#contract/text.js';
import type { ProjectSummary } from '../../api/projects.js';
import { transcriptSeed } from './transcript.js';
import { MAX_CHAT_MESSAGES, MAX_TITLE_CHARS, newChatId, type ChatMessage, type EffortChoice, type HomeChat } from './records.js';

const IMAGE_TITLE = 'Image';

export type ChatProject = Pick<ProjectSummary, 'uniqId' | 'name' | 'source'>;

export interface TurnInput {
  text: string;
  images?: ChatImage[] | undefined;
  context?: ChatContext[] | undefined;
  /** Used only if the chat has no project of its own. */
  project?: ChatProject | null | undefined;
}

export interface TurnChoices {
  cli: ChatCli;
  model: string;
  effort: EffortChoice;
  access: ChatAccess;
  /** The id of a saved account; empty for the agent's own login. */
  account: string;
}

/** Images and context are not stored with the messages, so the text mentions them. */
function shownText({ text, images = [], context = [] }: TurnInput): string {
  const imageLine = images.length > 0 && `[${counted(images.length, 'image')} attached]`;
  const contextLine = context.length > 0 && `[Context: ${context.map(item => item.label).join(', ')}]`;
  return [text, imageLine, contextLine].filter(Boolean).join('\n\n');
}

function emptyChat({ text, images, context, project }: TurnInput, { cli, model }: TurnChoices, now: string): HomeChat {
  const title = text || (images?.length ? IMAGE_TITLE : context?.[0]?.label) || IMAGE_TITLE;
  return {
    id: newChatId(),
    title: cut(title, MAX_TITLE_CHARS),
    cli,
    model,
    projectUniqId: project?.uniqId ?? null,
    projectName: project?.name ?? null,
    projectSource: project?.source ?? null,
    sessionId: null,
    running: false,
    updatedAt: now,
    messages: [],
    queue: [],
    queuePaused: false,
  };
}

/** The agent may fail before it opens a session. The next one then has to know what the user wrote. */
const withMessage = (seed: string | undefined, added: ChatMessage[]) =>
  cutStart([seed, transcriptSeed(added)].filter(Boolean).join('\n\n'), MAX_HISTORY_CHARS);

export function startTurn(existing: HomeChat | undefined, input: TurnInput, choices: TurnChoices) {
  const { cli, model, effort, access, account } = choices;
  const now = new Date().toISOString();
  const before = existing ?? emptyChat(input, choices, now);
  const added: ChatMessage[] = [
    { id: newChatId(), role: 'user', parts: [{ kind: 'text', text: shownText(input) }], at: now },
    { id: newChatId(), role: 'assistant', parts: [], at: now, pending: true },
  ];
  const chat: HomeChat = {
    ...before,
    // An agent cannot continue another agent's session, and that session's usage says nothing about its own.
    ...(before.cli !== cli && { sessionId: null, forkFrom: undefined, usage: undefined }),
    cli,
    model,
    account,
    running: true,
    updatedAt: now,
    messages: [...before.messages, ...added].slice(-MAX_CHAT_MESSAGES),
  };

  const resume = chat.sessionId ?? chat.forkFrom;
  // The session may no longer exist. A thread that does not know its login does not send its text without asking.
  const hasLogin = before.account !== undefined || !agentHas(cli, 'accountVariable');
  const history = chat.seed ?? (resume && hasLogin ? transcriptSeed(before.messages) : undefined);
  const { projectUniqId, projectName, projectSource } = chat;
  const ofChat = projectUniqId && { uniqId: projectUniqId, name: projectName ?? '', source: projectSource ?? undefined };
  const project = ofChat || input.project;
  const request: ChatRequest = {
    chatId: chat.id,
    cli,
    model: model || undefined,
    effort: effort || undefined,
    access,
    resume,
    fork: resume && !chat.sessionId ? true : undefined,
    history: history || undefined,
    text: input.text,
    project: project ? { uniqId: project.uniqId, name: project.name, source: project.source } : undefined,
    images: input.images,
    context: input.context?.length ? input.context : undefined,
    account: account || undefined,
  };
  return { chat: chat.sessionId ? chat : { ...chat, seed: withMessage(chat.seed, added) }, request };
}
