// Which agents of a session wait for the user. Subagents work on meanwhile, and may have questions of their own.
import { setPhase, type AgentSession } from './session.js';

/** Subagents have ids. */
export const MAIN_AGENT = '';

export function askUser(session: AgentSession, agent: string, time: number): void {
  setPhase(session, 'needs_attention', time);
  if (!session.askedBy.includes(agent)) session.askedBy.push(agent);
}

/**
 * An agent that works has its answer. So have those that had asked before it, for the user sees one question at a time: of a call
 * that a subagent was allowed, nothing is heard until its end. The session still waits for the user while a later one has none.
 */
export function workOn(session: AgentSession, agent: string, time: number | null): void {
  const stillOpen = session.askedBy.slice(session.askedBy.indexOf(agent) + 1);
  const isAnswer = stillOpen.length < session.askedBy.length;
  session.askedBy = stillOpen;
  if (stillOpen.length === 0) setPhase(session, 'working', time);
  else if (isAnswer) session.phaseSince = time; // only now the user sees the next question
}
