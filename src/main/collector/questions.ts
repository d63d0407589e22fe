// Which agents of a session are waiting for the user. Subagents continue meanwhile, and may ask questions of their own.
import { setPhase, type AgentSession } from './session.js';

/** The main agent has no id; subagents do. */
export const MAIN_AGENT = '';

export function askUser(session: AgentSession, agent: string, time: number): void {
  setPhase(session, 'needs_attention', time);
  if (!session.askedBy.includes(agent)) session.askedBy.push(agent);
}

/**
 * Call this when an agent works: if it had asked something, the user has answered. The user sees one question at a time, so all
 * earlier questions are answered too, even if a subagent that asked one has reported nothing since then. The session still waits
 * for the user if later questions are open.
 */
export function workOn(session: AgentSession, agent: string, time: number | null): void {
  const stillOpen = session.askedBy.slice(session.askedBy.indexOf(agent) + 1);
  const isAnswer = stillOpen.length < session.askedBy.length;
  session.askedBy = stillOpen;
  if (stillOpen.length === 0) setPhase(session, 'working', time);
  else if (isAnswer) session.phaseSince = time; // only now does the user see the next question
}
