// Which agents of a session wait for the user. Subagents work on meanwhile, and may have questions of their own.
import { setPhase, type AgentSession } from './session.js';

/** Subagents have ids. */
export const MAIN_AGENT = '';

export function askUser(session: AgentSession, agent: string, time: number): void {
  setPhase(session, 'needs_attention', time);
  if (!session.askedBy.includes(agent)) session.askedBy.push(agent);
}

/** An agent that works has its answer. The session still waits for the user while another one has none. */
export function workOn(session: AgentSession, agent: string, time: number | null): void {
  const stillOpen = session.askedBy.filter(asker => asker !== agent);
  if (stillOpen.length === 0) return setPhase(session, 'working', time);
  if (stillOpen.length === session.askedBy.length) return;
  session.askedBy = stillOpen;
  session.phaseSince = time; // only now the user sees the next question
}
