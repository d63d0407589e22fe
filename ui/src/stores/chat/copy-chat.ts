// Creates chats that continue an existing one, which does not change.
import { agentHas, agentName } from '#contract/agent-tools.js';
import type { ChatCli } from '#contract/chat.js';
import { cut } from '#contract/text.js';
import { settled } from './apply-event.js';
import { MAX_TITLE_CHARS, newChatId, type HomeChat } from './records.js';
import { transcriptSeed } from './transcript.js';

function copyChat(source: HomeChat, title: string, messages = source.messages): HomeChat {
  const finished = messages.filter(message => !message.pending).map(settled);
  const { cli, model, account, projectUniqId, projectName, projectSource } = source;
  return {
    id: newChatId(),
    title: cut(title, MAX_TITLE_CHARS),
    cli,
    model,
    account,
    projectUniqId,
    projectName,
    projectSource,
    sessionId: null,
    running: false,
    updatedAt: new Date().toISOString(),
    messages: finished,
    queue: [],
    queuePaused: false,
    seed: transcriptSeed(finished) || undefined,
  };
}

/** Copies the chat up to the user's message at `index` and the reply to that. */
export function forkOf(source: HomeChat, index: number): HomeChat {
  const end = index + (source.messages[index + 1]?.role === 'assistant' ? 2 : 1);
  const fork = copyChat(source, `${source.title} (fork)`, source.messages.slice(0, end));
  // A session can be forked only from its end.
  const forksSession = agentHas(source.cli, 'forks') && end === source.messages.length;
  return forksSession && source.sessionId ? { ...fork, forkFrom: source.sessionId } : fork;
}

export const handoffOf = (source: HomeChat, cli: ChatCli): HomeChat => ({
  ...copyChat(source, `${source.title} (in ${agentName(cli)})`),
  cli,
  model: '',
  account: undefined,
});

/** A side chat gets the conversation as its seed, but does not show it. */
export const sideChatOf = (source: HomeChat): HomeChat => ({
  ...copyChat(source, `Side chat: ${source.title}`),
  messages: [],
  side: true,
});
