/*
 * Draws one session as a list item: a head that opens and closes it, and the details below while
 * it is open. Whether it is open is decided by the list, which gets the uuid back through
 * `onToggle`. The texts that depend on time are read through `useTimed`, so a tick renders a row
 * only when its wording changes. One set of actions serves both the buttons in the head and the
 * details. In the list of sessions without a task, a link button or a note on who can link takes
 * the place of the head's buttons.
 */
import { memo, useState, type MouseEvent } from 'react';
import { ChevronRight, GitBranch, Link2, User } from 'lucide-react';
import type { WorkspaceSession } from '#contract/agents.js';
import type { BoardSession } from '../../../api/agent-board-records.js';
import { Badge } from '../../../kit/badge.js';
import { Button } from '../../../kit/button.js';
import { cx } from '../../../kit/cx.js';
import { ExactText } from '../../../kit/exact-text.js';
import { IconButton } from '../../../kit/icon-button.js';
import { Meter } from '../../../kit/meter.js';
import { toneClasses } from '../../../kit/tone.js';
import { toolIdForCli } from '../../../shared/agents/agent-sessions.js';
import { AgentIcon } from '../../../shared/agents/AgentIcon.js';
import { modelLabel } from '../../../shared/agents/models.js';
import { parseServerTime } from '../../../shared/format/dates.js';
import { formatCost, formatTokenCount } from '../../../shared/format/format-number.js';
import { timeAgo } from '../../../shared/format/format-time.js';
import { useTimed } from './board-clock.js';
import { STATE_LOOKS, type BoardItem } from './board-items.js';
import { sessionActions } from './session-actions.js';
import { boardSessionTitle, formatMoment, sessionTimeBadge, statusSentence } from './session-texts.js';
import { SessionDetails } from './SessionDetails.js';
import { StateIcon } from './StateIcon.js';

/** In per cent, so that every session that has used tokens has a visible bar. */
const SMALLEST_BAR = 3;
/**
 * Keyed by `BoardItem.place`. The undefined entry makes the tooltip of a session on a task fall
 * back to its name.
 */
const NO_TASK_HINTS = { task: undefined, project: 'Not linked to a task', outside: 'Outside a project, no task' };

/** A click anywhere else on the row's head opens or closes it. */
const withoutToggle = (run: () => void) => (event: MouseEvent) => {
  // The buttons lie inside the head, so without this their click would bubble up and toggle the
  // row as well.
  event.stopPropagation();
  run();
};

/**
 * The line gives up its parts as the container narrows: the branch below 800px, the model below
 * 680px and the person below 480px. The agent and the age stay. As a component of its own, it can
 * update the age without rendering the whole row.
 */
function MetaLine({ item: { session, agentLabel, userName }, showPerson }: { item: BoardItem; showPerson: boolean }) {
  const lastEvent = parseServerTime(session.last_event_at);
  const age = useTimed(now => timeAgo(lastEvent, now));
  return (
    <div className="flex items-center gap-3 text-sm whitespace-nowrap text-muted-foreground [&_.lucide]:size-3">
      <span className="flex min-w-0 items-center gap-1">
        <AgentIcon id={toolIdForCli(session.cli)} className="size-3" />
        <span className="truncate">{agentLabel}</span>
      </span>
      {session.model && <span className="truncate @max-[680px]:hidden">{modelLabel(session.model)}</span>}
      {showPerson && (
        <span className="flex max-w-1/3 min-w-0 items-center gap-1 @max-[480px]:hidden">
          <User />
          <span className="truncate">{userName}</span>
        </span>
      )}
      {session.branch && (
        <span className="flex min-w-0 flex-1 items-center gap-1 @max-[800px]:hidden">
          <GitBranch />
          <ExactText>{session.branch}</ExactText>
        </span>
      )}
      <span title={formatMoment(session.last_event_at) ?? undefined} className="ml-auto tabular-nums">
        {age}
      </span>
    </div>
  );
}

function TokenColumn({ item: { tokens, session, agentLabel }, maxTokens }: { item: BoardItem; maxTokens: number }) {
  const cost = formatCost(session.cost_usd);
  // With `maxTokens` at 2,000,000, a session of 500,000 gets 25, and one of 10,000 gets 0.5, which
  // is raised to 3. The test for zero leaves unused sessions without a bar and avoids 0 / 0 when
  // no session on the board has used tokens.
  const share = tokens > 0 ? Math.max(SMALLEST_BAR, (tokens / maxTokens) * 100) : 0;
  return (
    <div title={`${tokens.toLocaleString()} tokens, ${cost}`} className="w-24 flex-none @max-[600px]:hidden">
      <p className="mb-1 flex justify-between text-sm tabular-nums">
        {formatTokenCount(tokens)} <span className="text-muted-foreground">{cost}</span>
      </p>
      <Meter tone="accent" label={`${agentLabel} token share`} value={share} />
    </div>
  );
}

/**
 * The cell keeps a fixed width in a wide container, so that the columns before it line up whether
 * it holds the button or the note. In a narrow one the note disappears but the button stays. The
 * note shows only the part of the name before the first space; the tooltip has all of it.
 */
function LinkCell({ item: { canLink, userName }, onLink }: { item: BoardItem; onLink: () => void }) {
  return (
    <div className="flex flex-none justify-end @min-[600px]:w-26">
      {canLink ? (
        <Button size="sm" icon={<Link2 />} onClick={withoutToggle(onLink)}>
          Link
        </Button>
      ) : (
        <span
          title={`Only ${userName}, who ran it, can link this session`}
          className="truncate text-sm text-muted-foreground @max-[600px]:hidden"
        >
          Only {userName.split(' ')[0]} can link
        </span>
      )}
    </div>
  );
}

interface SessionRowProps {
  item: BoardItem;
  /** The tokens of the board's largest session, which has a full bar. */
  maxTokens: number;
  /**
   * Held by the list, so a row stays open when it is mounted again in another group.
   */
  expanded: boolean;
  /** The session, if it can be continued on this machine. */
  resumable: WorkspaceSession | undefined;
  /** The row is in the list of sessions without a task. */
  inbox: boolean;
  /**
   * False when the list is grouped by person, as the group's title already names them.
   */
  showPerson: boolean;
  /**
   * Takes the uuid so that all rows can share one stable callback; a new function per row would
   * defeat `memo`.
   */
  onToggle: (uuid: string) => void;
  onLink: (session: BoardSession) => void;
}

export const SessionRow = memo(function SessionRow(props: SessionRowProps) {
  const { item, maxTokens, expanded, resumable, inbox, showPerson, onToggle, onLink } = props;
  const { session, task, status } = item;
  const { label, tone } = STATE_LOOKS[status];
  const time = useTimed(now => sessionTimeBadge(item, now));
  const sentence = useTimed(now => statusSentence(item, now));
  // Read out as part of the button's label, and also its tooltip when the session is on a task.
  const name = task ? `${task.key} ${task.title}` : boardSessionTitle(session);
  // Built once per render, so the head and the details offer the same actions.
  const actions = sessionActions(item, resumable, onLink);
  // The tooltips of the buttons take time to mount, so they are added only when the pointer comes near.
  const [approached, setApproached] = useState(false);
  // Ties the button's `aria-controls` to the details, which are on the page only while the row is
  // open.
  const detailsId = `session-details-${session.uuid}`;
  // The list finds this element by its `id` to scroll to it, reads `data-session` to remember the
  // focus, and focuses the button marked `data-session-row`; these names must change together. The
  // button has no click handler of its own: its click, also from the keyboard, bubbles to the
  // head, and a second handler would toggle twice. `content-visibility` lets the browser skip rows
  // out of sight, with 50px assumed as the height of a row not yet drawn.
  return (
    <li
      id={`session-${session.uuid}`}
      data-session={session.uuid}
      className="[contain-intrinsic-height:auto_50px] [content-visibility:auto]"
    >
      <div
        onClick={() => onToggle(session.uuid)}
        onPointerEnter={() => setApproached(true)}
        onFocus={() => setApproached(true)}
        className="group/row relative flex items-center gap-3 py-1.5 pr-2 pl-3 hover:bg-hover"
      >
        <span
          className={cx('grid size-7 flex-none place-items-center rounded-md', toneClasses[tone].tint, toneClasses[tone].text)}
        >
          <StateIcon state={status} />
        </span>
        <div className="min-w-0 flex-1">
          <div className="flex h-5 items-center gap-2">
            <button
              type="button"
              data-session-row
              data-list-row
              aria-label={`${name}, ${item.agentLabel}, ${sentence}`}
              aria-expanded={expanded}
              aria-controls={detailsId}
              title={NO_TASK_HINTS[item.place] ?? name}
              className="min-w-0 flex-1 scroll-my-8 truncate text-left outline-none after:pointer-events-none after:absolute after:inset-0 after:rounded-lg focus-visible:after:outline-2 focus-visible:after:-outline-offset-2 focus-visible:after:outline-ring"
            >
              <span className={cx('mr-0.5 text-sm text-muted-foreground', task && 'font-mono')}>{task?.key ?? 'No task'}</span>{' '}
              <bdi>{task?.title ?? name}</bdi>
            </button>
            {approached && !expanded && !inbox && (
              <span className="hidden flex-none gap-0.5 group-focus-within/row:flex group-hover/row:flex">
                {actions.map(action => (
                  <IconButton
                    key={action.label}
                    size="xs"
                    label={action.label}
                    icon={action.icon}
                    onClick={withoutToggle(action.run)}
                  />
                ))}
              </span>
            )}
          </div>
          <MetaLine item={item} showPerson={showPerson} />
        </div>
        <TokenColumn item={item} maxTokens={maxTokens} />
        <div className={cx('flex flex-none justify-end @min-[480px]:min-w-28', inbox && '@max-[680px]:hidden')}>
          <Badge tone={tone} title={sentence}>
            {label} {time && <span className="font-normal tabular-nums">{time}</span>}
          </Badge>
        </div>
        {inbox && <LinkCell item={item} onLink={() => onLink(session)} />}
        <ChevronRight className={cx('-ml-1 text-muted-foreground transition-transform', expanded && 'rotate-90')} />
      </div>
      {expanded && <SessionDetails id={detailsId} item={item} actions={actions} />}
    </li>
  );
});
