// New chats that go on from an existing one. The original stays as it is.
import type { ChatCli } from '#contract/chat.js';
import { settled } from './apply-event.js';
import { HOME_CHAT_AGENT_NAMES, MAX_TITLE_CHARS, newChatId, type HomeChat } from './records.js';
import { transcriptSeed } from './transcript.js';

function copyChat(source: HomeChat, title: string, messages = source.messages): HomeChat {
  const finished = messages.filter(message => !message.pending).map(settled);
  const { cli, model, projectUniqId, projectName } = source;
  return {
    id: newChatId(),
    title: title.slice(0, MAX_TITLE_CHARS),
    cli,
    model,
    projectUniqId,
    projectName,
    sessionId: null,
    running: false,
    updatedAt: new Date().toISOString(),
    messages: finished,
    queue: [],
    queuePaused: false,
    seed: transcriptSeed(finished) || undefined,
  };
}

/** The chat up to the user's message at `index` and its reply. */
export function forkOf(source: HomeChat, index: number): HomeChat {
  const end = index + (source.messages[index + 1]?.role === 'assistant' ? 2 : 1);
  const fork = copyChat(source, `${source.title} (fork)`, source.messages.slice(0, end));
  // Claude Code can fork a session, but only from its end.
  const forksSession = source.cli === 'claude' && end === source.messages.length;
  return forksSession && source.sessionId ? { ...fork, forkFrom: source.sessionId } : fork;
}

export const handoffOf = (source: HomeChat, cli: ChatCli): HomeChat => ({
  ...copyChat(source, `${source.title} (in ${HOME_CHAT_AGENT_NAMES[cli]})`),
  cli,
  model: '',
});

/** It knows the conversation through its seed, but shows none of it. */
export const sideChatOf = (source: HomeChat): HomeChat => ({
  ...copyChat(source, `Side chat: ${source.title}`),
  messages: [],
  side: true,
});
