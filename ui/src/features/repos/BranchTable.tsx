/*
 * Lists the local branches of a repository, each compared with its upstream and with the default
 * branch on origin, and names the branches that exist only on origin. The rows pass through a
 * fixed sequence: current branch first, then the filter, then the limit of eight. Filter and
 * expansion are local state and only matter in a long list. An error from reading the branches
 * appears only when there are no rows and no filter is in use.
 */
import { useMemo, useState, type ReactNode } from 'react';
import { FolderGit2, GitBranch } from 'lucide-react';
import { counted } from '#contract/counted.js';
import type { BranchRow, RepoOverview } from '#contract/reposync.js';
import { searchFor, withVisibleControls } from '#contract/text.js';
import { Badge } from '../../kit/badge.js';
import { cx } from '../../kit/cx.js';
import { ShowAll } from '../../kit/disclosure.js';
import { ExactText } from '../../kit/exact-text.js';
import { SearchField } from '../../kit/search-field.js';
import { SectionCard } from '../../kit/section-card.js';
import { lastPathSegment } from '../../shared/agents/agent-sessions.js';
import { timeAgo } from '../../shared/format/format-time.js';
import { AheadBehindBadges } from './AheadBehindBadges.js';
import { PullRequestChip } from './PullRequestChip.js';

/**
 * Also the threshold for a long list: with 8 branches there is neither a filter nor a button to
 * show all, with 9 there are both.
 */
const FIRST_ROWS = 8;
const NAMED_ORIGIN_BRANCHES = 5;

/** In a narrow pane, rows wrap, and each cell has its own label. */
const columns = 'items-center gap-x-3 px-3 @min-[560px]:grid @min-[560px]:grid-cols-[minmax(0,1fr)_96px_96px_84px]';
/**
 * One shared element for cells without a value. It has no state, so several rows can use it.
 */
const nothing = <span className="text-muted-foreground">-</span>;

/**
 * The visible label is hidden once the pane is 560 px wide, where the column heads take over.
 * `aria-label` keeps the full name for screen readers at both widths.
 */
const Cell = ({ name, label, children }: { name: string; label: string; children: ReactNode }) => (
  <div role="cell" aria-label={name} className="flex items-center gap-1.5">
    <span className="text-sm text-muted-foreground @min-[560px]:hidden">{label}</span>
    {children}
  </div>
);

function AgainstUpstream({ gone, upstream, ahead, behind, stale }: BranchRow & { stale: boolean }) {
  // Comes before the check of `upstream`, since a branch whose upstream was deleted can still have
  // its name. The tooltip then shows that name.
  if (gone)
    return (
      <Badge tone="danger" title={`${upstream ? withVisibleControls(upstream) : 'Upstream'} no longer exists on the remote`}>
        Gone
      </Badge>
    );
  // With unknown numbers the cell stays empty, because `none` is an empty text here.
  if (upstream) return <AheadBehindBadges compact stale={stale} ahead={ahead} behind={behind} base={upstream} none="" />;
  return (
    <span title="No upstream branch" className="text-sm text-muted-foreground">
      Local
    </span>
  );
}

interface RowProps {
  row: BranchRow;
  isCurrent: boolean;
  /**
   * The default branch's name without `origin/`. The row with this name shows a dash, and the
   * others are compared with `origin/` plus this name.
   */
  main: string;
  /**
   * Passed down from the table, so the ages in all rows are measured from the same moment.
   */
  now: number;
  /**
   * True when the overview has a fetch error. Both comparisons of the row then mark equality as of
   * the last fetch.
   */
  stale: boolean;
}

function Row({ row, isCurrent, main, now, stale }: RowProps) {
  const { name, worktree, subject, pr } = row;
  return (
    <div role="row" className={cx('flex flex-wrap gap-y-0.5 py-1.5', columns, isCurrent && 'bg-primary/5')}>
      <div role="rowheader" className="w-full min-w-0">
        <div className="flex items-center gap-1.5">
          <ExactText className="font-mono text-sm leading-5 font-medium">{name}</ExactText>
          {isCurrent && (
            <Badge tone="info" className="flex-none">
              current
            </Badge>
          )}
        </div>
        <div className="flex items-center gap-2 text-sm text-muted-foreground">
          <span className="flex-none">{timeAgo(row.committedAt, now)}</span>
          {worktree && (
            <span title={withVisibleControls(worktree)} className="flex max-w-1/2 flex-none items-center gap-1">
              <FolderGit2 className="size-3" />
              <span className="truncate">{withVisibleControls(lastPathSegment(worktree))}</span>
            </span>
          )}
          <span dir="auto" title={subject} className="truncate">
            {subject}
          </span>
        </div>
      </div>
      <Cell name="Against upstream" label="upstream">
        <AgainstUpstream {...row} stale={stale} />
      </Cell>
      <Cell name={`Against ${main}`} label={main}>
        {name === main ? (
          nothing
        ) : (
          <AheadBehindBadges
            compact
            stale={stale}
            ahead={row.aheadOfDefault}
            behind={row.behindDefault}
            base={`origin/${main}`}
            none="-"
          />
        )}
      </Cell>
      <Cell name="Pull request" label="PR">
        {pr ? <PullRequestChip pr={pr} /> : nothing}
      </Cell>
    </div>
  );
}

function originOnlyText({ names, total }: RepoOverview['remoteOnly']): string {
  const sentence = `${counted(total, 'branch', 'branches')} on origin with no local copy`;
  // There can be a total without names, and the sentence then ends after the count.
  if (names.length === 0) return sentence;
  // Names at most five, and the dots depend on the total, not on the names received. With a total
  // of 12, five names and the dots follow; with 5, all given names and no dots. The tooltip of the
  // paragraph has all the names that came with the overview.
  return `${sentence}: ${names.slice(0, NAMED_ORIGIN_BRANCHES).join(', ')}${total > NAMED_ORIGIN_BRANCHES ? ', ...' : ''}`;
}

export function BranchTable({ overview, now }: { overview: RepoOverview; now: number }) {
  const { branches, branchesError, remoteOnly } = overview;
  const [current, main] = [overview.current.branch, overview.repo.defaultBranch];
  const [filter, setFilter] = useState('');
  const [expanded, setExpanded] = useState(false);
  // The comparison is 1 or -1 only if one of the two is the current branch, which therefore moves
  // to the top. The sort is stable, so the others keep their given order, and `toSorted` leaves
  // the overview's own array untouched. If no branch has the current name, nothing moves.
  const ordered = useMemo(
    () => branches.toSorted((a, b) => Number(b.name === current) - Number(a.name === current)),
    [branches, current],
  );
  const isLong = branches.length > FIRST_ROWS;
  // Ignores the filter in a short list. If a refresh leaves 8 or fewer branches, the search field
  // disappears, and text still in it would hide rows with no way to clear it. Spaces alone do not
  // count as a filter.
  const sought = isLong ? filter.trim() : '';
  const isFound = searchFor(sought);
  const matching = ordered.filter(({ name }) => isFound(name));
  // A filter shows all its matches, even beyond eight, and the button to show all is hidden
  // meanwhile. Without one, 12 branches give 8 rows until the list is expanded. `expanded`
  // survives filtering, so clearing the field brings back the earlier state.
  const shown = sought || expanded ? matching : matching.slice(0, FIRST_ROWS);

  return (
    <SectionCard
      flush
      title="Branches"
      icon={<GitBranch />}
      count={branches.length}
      actions={isLong && <SearchField size="sm" className="w-44" label="Filter branches" value={filter} onChange={setFilter} />}
    >
      <div className="divide-y">
        <div role="table" aria-label="Local branches" className="divide-y">
          <div role="row" className={cx('hidden h-7 text-xs font-medium text-muted-foreground', columns)}>
            {['Branch', 'Upstream', `vs ${main}`, 'PR'].map(head => (
              <span key={head} role="columnheader" className="truncate">
                {head}
              </span>
            ))}
          </div>
          {shown.map(row => (
            <Row
              key={row.name}
              row={row}
              isCurrent={row.name === current}
              main={main}
              now={now}
              stale={overview.fetchError !== null}
            />
          ))}
        </div>
        {shown.length === 0 && (
          <p className="px-3 py-2 text-muted-foreground">
            {sought ? 'No branch matches the filter.' : (branchesError ?? 'No local branches.')}
          </p>
        )}
        {isLong && !sought && (
          <div className="p-1">
            <ShowAll expanded={expanded} onClick={() => setExpanded(!expanded)}>
              Show all {branches.length} branches
            </ShowAll>
          </div>
        )}
        {remoteOnly.total > 0 && (
          <p
            title={withVisibleControls(remoteOnly.names.join('\n'))}
            className="px-3 py-1.5 text-sm wrap-anywhere text-muted-foreground"
          >
            {withVisibleControls(originOnlyText(remoteOnly))}
          </p>
        )}
      </div>
    </SectionCard>
  );
}
