// The frames around the rows of the session list.
import type { ReactNode } from 'react';
import { Inbox } from 'lucide-react';
import { Avatar } from '../../../kit/avatar.js';
import { Badge, Dot } from '../../../kit/badge.js';
import { Disclosure } from '../../../kit/disclosure.js';
import { SectionCard } from '../../../kit/section-card.js';
import { toolIdForCli } from '../../../shared/agents/agent-sessions.js';
import { AgentIcon } from '../../../shared/agents/AgentIcon.js';
import { initials } from '../../../shared/format/labels.js';
import { BOARD_STATES, STATE_LOOKS, type BoardGroup, type BoardItem } from './board-items.js';
import { countStates } from './board-tally.js';

/**
 * Status is tested first because only a grouping by status sets it, and `cli` only a grouping by
 * agent. A group by person has neither and gets an avatar with the initials of its label.
 */
function groupIcon({ status, cli, label }: BoardGroup) {
  if (status) return <Dot tone={STATE_LOOKS[status].tone} />;
  if (cli) return <AgentIcon id={toolIdForCli(cli)} className="size-3.5" />;
  return <Avatar aria-hidden name={label} initials={initials(label)} />;
}

/**
 * Walking `BOARD_STATES` rather than the counts fixes the order of the badges, and states with no
 * session are dropped. Two sessions in error and one working give the badges 2 and 1, with the
 * titles "2 error" and "1 working".
 */
function StateCounts({ items }: { items: readonly BoardItem[] }) {
  const counts = countStates(items);
  return (
    <span className="flex flex-none gap-1 tabular-nums">
      {BOARD_STATES.filter(state => counts[state] > 0).map(state => (
        <Badge key={state} tone={STATE_LOOKS[state].tone} title={`${counts[state]} ${STATE_LOOKS[state].label.toLowerCase()}`}>
          {counts[state]}
        </Badge>
      ))}
    </span>
  );
}

interface SessionGroupProps {
  group: BoardGroup;
  open: boolean;
  onToggle: () => void;
  children: ReactNode;
}

/**
 * The counts per state are left out for a group by status, where all sessions share one state and
 * the badge would only repeat `count`.
 */
export const SessionGroup = ({ group, open, onToggle, children }: SessionGroupProps) => (
  <Disclosure
    title={group.label}
    icon={groupIcon(group)}
    count={group.items.length}
    trailing={!group.status && <StateCounts items={group.items} />}
    open={open}
    onOpenChange={onToggle}
  >
    <div className="overflow-hidden rounded-lg border bg-card">{children}</div>
  </Disclosure>
);

/**
 * Each `place` must equal a value of `BoardItem.place`, and the order here is the order of the
 * sections. An item placed on a 'task' would be in the card's count but under no section.
 */
const TIDY_PLACES = [
  { place: 'project', label: 'Not linked to a task', hint: 'Ran in this project with no task picked' },
  { place: 'outside', label: 'Your sessions outside a project', hint: 'Ran in a folder no project links to; only you see these' },
];

/**
 * With 0 the user can link none of the sessions; 1 gives "Yours can be linked", 3 gives "Your 3
 * can be linked".
 */
function linkAdvice(linkable: number): string {
  if (linkable === 0) return 'Only the person who ran a session can link it.';
  return `${linkable === 1 ? 'Yours' : `Your ${linkable}`} can be linked to a task in one click.`;
}

interface TidyListProps {
  /** The sessions without a task, in the order to show. */
  items: readonly BoardItem[];
  /**
   * `place` also serves as the key under which the caller remembers whether all rows are shown.
   */
  rowsOf: (place: string, items: readonly BoardItem[]) => ReactNode;
}

export function TidyList({ items, rowsOf }: TidyListProps) {
  const advice = linkAdvice(items.filter(({ canLink }) => canLink).length);
  return (
    <SectionCard
      flush
      className="mt-3"
      title="To tidy up"
      icon={<Inbox />}
      count={items.length}
      subtitle={`These ran without a task, so their time and tokens count nowhere yet. ${advice}`}
    >
      {TIDY_PLACES.map(({ place, label, hint }) => {
        // Filtering keeps the order of `items`, so the caller's sorting holds within each section.
        const members = items.filter(item => item.place === place);
        if (members.length === 0) return null;
        return (
          <div key={place} className="border-t first:border-t-0">
            <div className="flex h-7 items-center gap-1.5 border-b bg-muted/50 px-3 text-sm text-muted-foreground">
              <h3 className="font-medium text-foreground">{label}</h3>
              <span className="tabular-nums">{members.length}</span>
              <span className="ml-auto @max-[620px]:hidden">{hint}</span>
            </div>
            {rowsOf(place, members)}
          </div>
        );
      })}
    </SectionCard>
  );
}
