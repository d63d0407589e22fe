// Sends a request to the agent that runs in a terminal. Nothing is sent while the agent asks something: Enter would answer it.
import { isTerminalRunning, writeTerminalSession } from '../../stores/terminal-sessions.js';
import type { TerminalPaneHandle } from './TerminalPane.js';

/** Some agents take an Enter that comes right after a pasted text as part of it. */
const AFTER_PASTE_MS = 200;

export interface AgentTerminal {
  sessionKey: string;
  cwd: string | undefined;
  pane: TerminalPaneHandle | undefined;
}

function checkNoQuestion(pane: TerminalPaneHandle): void {
  if (pane.hasOpenQuestion()) throw new Error('The agent is waiting for your answer. Answer it in its terminal, then ask again.');
}

/** Fails with a sentence for the user when the request was not sent. */
export async function askAgent(request: string, { sessionKey, cwd, pane }: AgentTerminal): Promise<void> {
  if (!pane || !cwd || !isTerminalRunning(sessionKey))
    throw new Error('The agent is no longer running. Write the handoff yourself.');
  checkNoQuestion(pane);
  const line = await window.qv.agentPromptLine(request, cwd);
  if (!(await pane.paste(line)))
    throw new Error('The agent has not taken the text: it may be asking you something. Look at its terminal, then ask again.');
  await new Promise(resolve => setTimeout(resolve, AFTER_PASTE_MS));
  checkNoQuestion(pane);
  writeTerminalSession(sessionKey, '\r');
}
