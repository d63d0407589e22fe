// Asking the agent in a terminal to write the handoff itself.
import type { HandoffState } from '#contract/handoff-text.js';
import type { Source } from '../../api/source.js';
import type { WikiPerson } from '../../api/wiki-records.js';
import { hasTerminalSession, terminalEnd, writeTerminalSession } from '../../stores/terminal-sessions.js';

/** Agent tools take a return that follows a burst of text at once for a line break in pasted text. */
const SUBMIT_DELAY_MS = 500;

interface Request {
  task: { id: number; source: Source };
  state: HandoffState;
  person: Pick<WikiPerson, 'id' | 'name'> | undefined;
  extra: string;
  agentName: string | undefined;
}

/** One line without control characters: a line break would submit half of it, and an escape would act as a key. */
export function handoffInstruction({ task, state, person, extra, agentName }: Request): string {
  const to = person ? `, to_user "${person.id}" (${person.name})` : '';
  const agent = agentName ? `, agent "${agentName}"` : '';
  const sentences = [
    `Hand this task off now with create_handoff: task_id "${task.id}", source "${task.source}", state "${state}"${to}${agent}.`,
    'Summarize what you did and how it was tested, the branch and pull request, open questions, and one clear next step.',
    extra.trim() && `Also: ${extra.trim()}`,
  ];
  return sentences
    .filter(Boolean)
    .join(' ')
    .replace(/[\p{Cc}\u2028\u2029]+/gu, ' ');
}

export function askAgent(sessionKey: string, request: Request): void {
  if (!hasTerminalSession(sessionKey) || terminalEnd(sessionKey))
    throw new Error('The agent is no longer running. Write the handoff yourself.');
  writeTerminalSession(sessionKey, handoffInstruction(request));
  setTimeout(() => writeTerminalSession(sessionKey, '\r'), SUBMIT_DELAY_MS);
}
