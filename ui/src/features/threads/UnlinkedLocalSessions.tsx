/*
 * Lists the local sessions that have no task and lets the user link one through a dialog. The
 * sessions are asked for at an interval, stripped of those linked here, narrowed by
 * `unlinkedSessions` and steadied before they are shown. A row's button puts its session in
 * `chosen`, which opens the dialog, and picking a task there runs `link`. A successful link hides
 * the session here and tells the parent through `onLinked`.
 */
import { useRef, useState } from 'react';
import { Link2 } from 'lucide-react';
import type { WorkspaceSession } from '#contract/agents.js';
import { linkSession } from '../../api/agent-board.js';
import type { WorkItem } from '../../api/agent-board-records.js';
import { useAnswerInSight } from '../../api/answer.js';
import { sentenceOf } from '../../api/sentence.js';
import { Button } from '../../kit/button.js';
import { Disclosure } from '../../kit/disclosure.js';
import { InlineError } from '../../kit/inline-error.js';
import { ListRow } from '../../kit/list.js';
import { useSteady } from '../../kit/use-steady.js';
import { AgentIcon } from '../../shared/agents/AgentIcon.js';
import { formatMonthDay } from '../../shared/format/format-time.js';
import { LinkWorkItemDialog } from '../agent-work/index.js';
import { linkDialogTitle, sessionDisplayName, unlinkedSessions } from './unlinked-sessions.js';

const LOCAL_SESSIONS_POLL_MS = 20_000;

function SessionRow({ session, onLink }: { session: WorkspaceSession; onLink: () => void }) {
  const { cli, repo, branch, cwd, lastEventAt } = session;
  // Empty parts are dropped before joining: repo 'app' and branch 'main' give 'app / main', the
  // repo alone gives 'app', and with neither the working directory is shown.
  const place = [repo, branch].filter(Boolean).join(' / ') || cwd;
  const detail = [place, lastEventAt && formatMonthDay(lastEventAt)].filter(Boolean).join(' - ');
  return (
    <ListRow
      mark={<AgentIcon id={cli} className="size-3.5" />}
      title={sessionDisplayName(session)}
      detail={<span title={detail}>{detail}</span>}
      trailing={
        <Button kind="quiet" size="sm" icon={<Link2 />} onClick={onLink}>
          Link
        </Button>
      }
    />
  );
}

interface UnlinkedLocalSessionsProps {
  days: number;
  /** Hidden, not unmounted, so that it still knows which sessions were linked. */
  hidden: boolean;
  /**
   * Called after each link that the server has accepted, not after a failed one.
   */
  onLinked: () => void;
}

/** The sessions of this computer that no task has yet. */
export function UnlinkedLocalSessions({ days, hidden, onLinked }: UnlinkedLocalSessionsProps) {
  const { value: local } = useAnswerInSight(() => window.qv.agentSessions(), [], { every: LOCAL_SESSIONS_POLL_MS });
  // Links are made on the server, so this computer still reports these sessions as having no task.
  const [linked, setLinked] = useState<readonly string[]>([]);
  const [chosen, setChosen] = useState<WorkspaceSession>();
  const [error, setError] = useState<string>();
  // A ref and not state, because a second pick can come before the next render and must already
  // see the first.
  const underWay = useRef(new Set<string>());

  async function link({ uuid }: WorkspaceSession, item: WorkItem): Promise<void> {
    // A second pick for a session whose link is still being made is ignored, so one session has
    // one request at a time.
    if (underWay.current.has(uuid)) return;
    underWay.current.add(uuid);
    try {
      await linkSession(uuid, item.uniq_id);
      // Built from the earlier value, since links of different sessions can finish close together
      // and each must be kept.
      setLinked(earlier => [...earlier, uuid]);
      setError(undefined);
      onLinked();
    } catch (e) {
      setError(sentenceOf(e));
    }
    underWay.current.delete(uuid);
    // Closes the dialog only if it is still about this session. The user may have chosen another
    // while the request ran, and that choice must stay.
    setChosen(current => (current?.uuid === uuid ? undefined : current));
  }

  // Linked sessions are taken out before `unlinkedSessions` cuts the list to its limit, so older
  // ones can move up into their places.
  const latest = unlinkedSessions(local?.sessions.filter(({ uuid }) => !linked.includes(uuid)) ?? [], days);
  const { value: sessions, onPointerMove } = useSteady(latest);

  // Comes after all the hooks, because React needs the same hooks in the same order on each
  // render, hidden or not.
  if (!local || hidden) return null;
  if (!local.tracking)
    return (
      <p className="border-t p-3 text-sm text-muted-foreground">
        Agent tracking is off (Settings), so local sessions are not collected.
      </p>
    );
  return (
    <div onPointerMove={onPointerMove}>
      {sessions.length > 0 && (
        <Disclosure title="Not linked to a task" count={sessions.length} defaultOpen className="border-t px-3 pt-1">
          <p className="mb-1 text-sm text-muted-foreground">
            Link a session to see it here. Sessions link by themselves when started from a task, or when the branch names a task
            key (e.g. ABC-12).
          </p>
          {error && <InlineError className="my-2" message={error} />}
          <div className="-mx-3">
            {sessions.map(session => (
              <SessionRow key={session.uuid} session={session} onLink={() => setChosen(session)} />
            ))}
          </div>
        </Disclosure>
      )}
      <LinkWorkItemDialog
        open={chosen !== undefined}
        title={linkDialogTitle(chosen)}
        onOpenChange={() => setChosen(undefined)}
        onPick={item => chosen && void link(chosen, item)}
      />
    </div>
  );
}
