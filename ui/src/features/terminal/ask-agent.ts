// A request to the agent that runs in a terminal. The user sends it: Enter could answer a question that the agent has asked, or
// send what the user has begun to write.
import { isTerminalRunning } from '../../stores/terminal-sessions.js';
import type { TerminalPaneHandle } from './TerminalPane.js';

export interface AgentTerminal {
  sessionKey: string;
  cwd: string | undefined;
  pane: TerminalPaneHandle | undefined;
}

/** Fails with a sentence for the user when nothing was pasted. */
export async function pasteRequest(request: string, { sessionKey, cwd, pane }: AgentTerminal): Promise<void> {
  if (!pane || !cwd || !isTerminalRunning(sessionKey))
    throw new Error('The agent is no longer running. Write the handoff yourself.');
  if (pane.hasOpenQuestion()) throw new Error('The agent is waiting for your answer. Answer it in its terminal, then ask again.');
  const line = await window.qv.agentPromptLine(request, cwd);
  if (!(await pane.paste(line)))
    throw new Error('The agent has not taken the text: it may be asking you something. Look at its terminal, then ask again.');
}
