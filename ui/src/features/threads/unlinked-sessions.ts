// Which of this computer's sessions are offered for linking, and how they are named there.
import type { SessionSummary } from '#contract/agents.js';
import { shorten } from '#contract/text.js';
import { lastPathSegment } from '../../shared/agents/agent-sessions.js';

const UNLINKED_LIMIT = 25;
const LINK_TITLE_MAX = 60;
const DAY_MS = 86_400_000;

/** The newest sessions of the last `days` that have no task. Subagents follow their parent, so they are left out. */
export function unlinkedSessions<Session extends SessionSummary>(sessions: readonly Session[], days: number): Session[] {
  const since = Date.now() - days * DAY_MS;
  return sessions
    .filter(({ parentUuid, taskRef, lastEventAt }) => !parentUuid && !taskRef && (lastEventAt ?? 0) >= since)
    .sort((a, b) => (b.lastEventAt ?? 0) - (a.lastEventAt ?? 0))
    .slice(0, UNLINKED_LIMIT);
}

export const sessionDisplayName = ({ title, cwd }: SessionSummary): string =>
  title || (cwd ? lastPathSegment(cwd) : 'Untitled session');

export function linkDialogTitle(session: SessionSummary | undefined): string {
  if (!session) return 'Link to a task';
  return `Link "${shorten(sessionDisplayName(session), LINK_TITLE_MAX)}" to a task`;
}
