/*
 * Draws one workspace as a card that can be dragged, and the copy of it that follows the pointer.
 * The outer WorkspaceCard holds what changes during a drag, and the memoised Face inside holds the
 * content, so a drag step need not draw the content again. Presses on the buttons inside are kept
 * from the drag listeners of the card. The workspace key ties the card to the rest of the board:
 * it is the drag id and the value of data-card.
 */
import { memo, useCallback, type PointerEvent } from 'react';
import { useDraggable } from '@dnd-kit/core';
import { Clock, Link2, SquareTerminal, Zap } from 'lucide-react';
import type { WorkspaceSession } from '#contract/agents.js';
import { isSameJson } from '../../../api/answer.js';
import { Badge, Dot } from '../../../kit/badge.js';
import { IconButton } from '../../../kit/icon-button.js';
import { Card } from '../../../kit/lane.js';
import { canResumeSession, lastPathSegment, resumeSession, sessionLabel } from '../../../shared/agents/agent-sessions.js';
import { AgentIcon } from '../../../shared/agents/AgentIcon.js';
import { SessionStatusIcon } from '../../../shared/agents/SessionStatus.js';
import { formatTokenCount } from '../../../shared/format/format-number.js';
import { compactAge, formatSeconds } from '../../../shared/format/format-time.js';
import { Age } from './Age.js';
import { workspaceTitle, type Workspace } from './group-workspaces.js';
import { openInOrca, openTerminal } from './workspace-actions.js';

/**
 * Used both to cut the list and to count the sessions left out, so the two agree.
 */
const CARD_SESSION_LIMIT = 3;

export interface WorkspaceCardProps {
  workspace: Workspace;
  /** The name of the item to which the workspace is linked. */
  linkedLabel: string | null;
  orcaInstalled: boolean;
  /**
   * Face compares this by identity, so it must be the same function at each render. The board
   * passes a state setter, which is stable.
   */
  onLink: (workspace: Workspace) => void;
}

/**
 * The drag listeners are on the card around the buttons. A press that bubbled up to them could
 * begin a drag instead of a click.
 */
const startNoDrag = (event: PointerEvent) => event.stopPropagation();

/**
 * The label is a button only if the session can be resumed. Otherwise it is plain text, which
 * leaves the press to the card, so a drag can start there.
 */
function SessionLine({ session }: { session: WorkspaceSession }) {
  return (
    <li className="flex h-6 items-center gap-1.5">
      <SessionStatusIcon status={session.status} className="flex-none" />
      <AgentIcon id={session.cli} className="size-3.5" />
      {canResumeSession(session) ? (
        <button
          type="button"
          dir="auto"
          title="Resume this session in the right pane"
          onPointerDown={startNoDrag}
          onClick={() => resumeSession(session)}
          className="min-w-0 cursor-pointer truncate rounded-sm hover:underline"
        >
          {sessionLabel(session)}
        </button>
      ) : (
        <span dir="auto" className="truncate">
          {sessionLabel(session)}
        </span>
      )}
      <Age text={now => compactAge(session.lastEventAt, now)} />
    </li>
  );
}

/**
 * For 7 sessions, of which 5 are top-level, this gives "2 more sessions, 2 subagents". With
 * nothing left out it is an empty string, and the card omits the paragraph.
 */
function unlistedText({ sessions, topLevel }: Workspace): string {
  // Negative if there are fewer top-level sessions than the limit, which is why the text tests for
  // more than 0.
  const more = topLevel.length - CARD_SESSION_LIMIT;
  // A session whose parent is not in the list is top-level, so it is not counted as a subagent.
  const subagents = sessions.length - topLevel.length;
  return [more > 0 && `${more} more sessions`, subagents > 0 && `${subagents} subagents`].filter(Boolean).join(', ');
}

function toneOf({ needsAttention, live }: Workspace) {
  // Tested first because a workspace can have one session that waits for the user and another that
  // works. The warning then wins.
  if (needsAttention) return 'warning';
  return live ? 'info' : 'muted';
}

/**
 * Whatever this draws must come from props that the comparison of Face covers. A new prop that is
 * missing there would leave old content on the card. The icon buttons in the footer are hidden by
 * opacity alone, so they can still take the keyboard focus, and that focus makes them visible.
 */
function CardContent({ workspace, linkedLabel, orcaInstalled, onLink }: WorkspaceCardProps) {
  const { root, repo, primary, topLevel, activeSeconds, tokens } = workspace;
  const unlisted = unlistedText(workspace);
  return (
    <>
      <div className="flex items-center gap-1.5">
        <Dot tone={toneOf(workspace)} className="mx-[3px]" />
        <h3 title={workspaceTitle(workspace)} className="truncate font-medium">
          {workspaceTitle(workspace)}
        </h3>
        {primary && <Badge className="flex-none">primary</Badge>}
      </div>
      <div title={root} className="-mt-1 flex items-center gap-1.5 text-sm text-muted-foreground">
        {repo && <Badge className="max-w-1/2! flex-none">{repo}</Badge>}
        <span className="truncate">{lastPathSegment(root)}</span>
      </div>
      {topLevel.length > 0 && (
        <ul>
          {topLevel.slice(0, CARD_SESSION_LIMIT).map(session => (
            <SessionLine key={session.uuid} session={session} />
          ))}
        </ul>
      )}
      {unlisted && <p className="-mt-1 truncate pl-5 text-sm text-muted-foreground">{unlisted}</p>}
      <footer className="relative mt-0.5 flex flex-wrap gap-x-3 gap-y-1 border-t pt-2 text-sm text-muted-foreground *:flex *:min-w-0 *:items-center">
        <span title="Active agent time" className="gap-1">
          <Clock className="size-3!" />
          {formatSeconds(activeSeconds)}
        </span>
        <span title="Tokens processed, including prompt cache" className="gap-1">
          <Zap className="size-3!" />
          {formatTokenCount(tokens)} tokens
        </span>
        {linkedLabel && (
          <span title={`Linked to ${linkedLabel}`} className="w-full gap-1">
            <Link2 className="size-3! flex-none" />
            <span className="truncate">{linkedLabel}</span>
          </span>
        )}
        <div
          onPointerDown={startNoDrag}
          className="absolute top-1.5 -right-1 bg-raised opacity-0 group-focus-within/card:opacity-100 group-hover/card:opacity-100"
        >
          <IconButton size="xs" label="Link to a task, story or epic" icon={<Link2 />} onClick={() => onLink(workspace)} />
          <IconButton size="xs" label="Open a terminal here" icon={<SquareTerminal />} onClick={() => openTerminal(workspace)} />
          {orcaInstalled && (
            <IconButton
              size="xs"
              label="Open in Orca"
              icon={<AgentIcon id="orca" className="size-3.5" />}
              onClick={() => openInOrca(workspace)}
            />
          )}
        </div>
      </footer>
    </>
  );
}

/** Memoised, since every card renders at each step of a drag, and one working agent replaces all workspaces. */
const Face = memo(
  CardContent,
  (a, b) =>
    a.onLink === b.onLink &&
    a.linkedLabel === b.linkedLabel &&
    a.orcaInstalled === b.orcaInstalled &&
    (a.workspace === b.workspace || isSameJson(a.workspace, b.workspace)),
);

/**
 * The spread props are compared one by one here, and workspace is a new object after each changed
 * answer. This outer part then renders again, but Face compares the contents and can skip its
 * work.
 */
export const WorkspaceCard = memo((props: WorkspaceCardProps) => {
  const { workspace } = props;
  // Of the attributes, only aria-describedby is put on the card. The others, such as the button
  // role that dnd-kit offers, are left out, as the card contains buttons of its own.
  const { setNodeRef, setActivatorNodeRef, listeners, attributes, isDragging } = useDraggable({ id: workspace.key });
  // Only if the card itself has the focus does Space start a drag. In its buttons, the key works as usual.
  const ref = useCallback(
    (element: HTMLElement | null) => {
      // The callback has to stay the same between renders. React would otherwise call the old one
      // with null and the new one with the element each time, which unregisters and registers the
      // card with dnd-kit.
      setNodeRef(element);
      setActivatorNodeRef(element);
    },
    [setNodeRef, setActivatorNodeRef],
  );
  // useCardFocus looks for data-card to give the focus back after a card is mounted again in
  // another lane, and tabIndex is what lets the card take it. While the card is dragged, it stays
  // in its place and is marked as left.
  return (
    <Card
      ref={ref}
      {...listeners}
      tabIndex={0}
      data-card={workspace.key}
      aria-label={workspaceTitle(workspace)}
      aria-describedby={attributes['aria-describedby']}
      drag={isDragging ? 'left' : undefined}
      className="cursor-grab touch-none focus-inset"
    >
      <Face {...props} />
    </Card>
  );
});

/** The copy of a card that follows the pointer during a drag. */
export const DraggedCard = (props: WorkspaceCardProps) => (
  <Card inert drag="held">
    <Face {...props} />
  </Card>
);
