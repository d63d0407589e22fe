/*
 * Fills the board when it has no sessions: it names the filters in force, explains three ways to
 * get sessions, and offers buttons that widen the search. Scope and days belong to the parent and
 * change through callbacks, while the Workspaces button sends a page event instead.
 */
import { FolderGit2, Link2, Play } from 'lucide-react';
import type { BoardScope } from '../../../api/agent-board-records.js';
import { tellPage } from '../../../api/page-events.js';
import { Button } from '../../../kit/button.js';
import { cx } from '../../../kit/cx.js';
import { toneClasses } from '../../../kit/tone.js';

/**
 * In days. The button to look further back sets this window and disappears once it is reached.
 */
const LONGEST_WINDOW = 30;
/**
 * The order counts, as the number on each card is its index plus 1. The titles serve as keys and
 * must differ.
 */
const WAYS = [
  {
    Icon: Play,
    tone: toneClasses.info,
    title: 'Start an agent from a task',
    text: 'Use Start agent on any task. The session is linked to that task from the first minute.',
  },
  {
    Icon: FolderGit2,
    tone: toneClasses.accent,
    title: "Run one in the project's code folder",
    text: 'Claude Code, Codex and others started in a linked folder show up here, ready to link.',
  },
  {
    Icon: Link2,
    tone: toneClasses.ok,
    title: 'Link a session later',
    text: 'Pick the task a session worked on from To tidy up or the Workspaces view.',
  },
];

interface NoSessionsProps {
  /** What the board is filtered by. */
  narrowedTo: 'epic' | 'story' | false;
  scope: BoardScope;
  days: number;
  onScope: (scope: BoardScope) => void;
  onDays: (days: number) => void;
}

/**
 * The heading is put together from the filters: scope "mine", a story and 7 days give "No agent
 * sessions of yours on this story in the last 7 days".
 */
export function NoSessions({ narrowedTo, scope, days, onScope, onDays }: NoSessionsProps) {
  // Also settles which button is primary. With "mine" it is the one for the team, and looking
  // further back is plain; otherwise looking further back is primary. With scope "all" and 30
  // days, only the Workspaces button is left.
  const mine = scope === 'mine';
  return (
    <section aria-label="No sessions" className="mx-auto w-full max-w-[840px] px-6 py-10">
      <h2 className="text-center text-lg font-semibold">
        No agent sessions {mine && 'of yours '}
        {narrowedTo && `on this ${narrowedTo} `}in the last {days} days
      </h2>
      <p className="mt-1 text-center text-muted-foreground">Agent sessions land on this board in three ways.</p>
      <ol className="mt-5 grid gap-3 @min-[640px]:grid-cols-3">
        {WAYS.map(({ Icon, tone, title, text }, index) => (
          <li key={title} className="rounded-lg border bg-card p-3">
            <div className="mb-2.5 flex items-center justify-between text-sm text-muted-foreground">
              <span className={cx('grid size-7 place-items-center rounded-md', tone.tint, tone.text)}>
                <Icon />
              </span>
              {index + 1}
            </div>
            <h3 className="font-medium">{title}</h3>
            <p className="mt-0.5 text-muted-foreground">{text}</p>
          </li>
        ))}
      </ol>
      <div className="mt-5 flex flex-wrap justify-center gap-2">
        {mine && (
          <Button kind="primary" onClick={() => onScope('all')}>
            Show the team
          </Button>
        )}
        {days < LONGEST_WINDOW && (
          <Button kind={mine ? 'plain' : 'primary'} onClick={() => onDays(LONGEST_WINDOW)}>
            Look further back
          </Button>
        )}
        <Button onClick={() => tellPage('qv:agent-board-mode', 'workspaces')}>Open Workspaces</Button>
      </div>
    </section>
  );
}
