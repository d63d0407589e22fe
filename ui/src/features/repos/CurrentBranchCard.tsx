/*
 * Shows the checked-out branch as a card: a header with an overall verdict, a summary in
 * sentences, and four facts about how far refs differ and what has changed in the working tree.
 * The tone from currentBranchStatus picks both the border and the header icon, so the two cannot
 * disagree. Nothing is fetched or stored here; all of it is derived from the overview at render.
 */
import { ArrowUp, Check, CircleAlert, GitBranch, TriangleAlert } from 'lucide-react';
import type { RepoOverview, WorkingTreeCounts } from '#contract/reposync.js';
import { withVisibleControls } from '#contract/text.js';
import { Badge, Dot } from '../../kit/badge.js';
import { cx } from '../../kit/cx.js';
import { ExactText } from '../../kit/exact-text.js';
import { Fact, Facts } from '../../kit/stats.js';
import { toneClasses } from '../../kit/tone.js';
import { AheadBehindBadges } from './AheadBehindBadges.js';
import { changeCount, currentBranchStatus, currentBranchSummary } from './current-branch.js';

/**
 * Needs an entry for each tone that currentBranchStatus can return, since the header looks the
 * icon up by that tone.
 */
const STATUS_ICONS = { danger: <CircleAlert />, warning: <TriangleAlert />, info: <ArrowUp />, ok: <Check /> };

/**
 * Expects counts from a successful read. The card shows "Unknown" on a tree error, because counts
 * of zero would come out as "Clean" here.
 */
function WorkingTreeBadge({ tree }: { tree: WorkingTreeCounts }) {
  const { conflicts: conflicted, staged, modified, untracked } = tree;
  // The keys double as the words of the tooltip, hence the renaming of conflicts, and their order
  // is the order shown. With 2 staged and 1 untracked the badge reads "3 changed" and its title "2
  // staged, 1 untracked".
  const parts = Object.entries({ conflicted, staged, modified, untracked }).filter(([, count]) => count > 0);
  if (parts.length === 0)
    return (
      <Badge tone="ok" icon={<Check />}>
        Clean
      </Badge>
    );
  const tone = conflicted > 0 ? 'danger' : 'warning';
  return (
    <Badge tone={tone} icon={<Dot tone={tone} />} title={parts.map(([kind, count]) => `${count} ${kind}`).join(', ')}>
      {changeCount(tree)} changed
    </Badge>
  );
}

export function CurrentBranchCard({ overview }: { overview: RepoOverview }) {
  const { current, defaultBranch: local } = overview;
  const { branch, upstream } = current;
  const { tone, label } = currentBranchStatus(overview);
  const base = `origin/${local.name}`;
  // After a failed fetch the counts rest on what the clone already had, so all three comparisons
  // get the same flag.
  const stale = overview.fetchError !== null;
  return (
    <section aria-label="Current branch" className={cx('rounded-lg border bg-card p-3', toneClasses[tone].border)}>
      <header className="flex items-center gap-1.5">
        <GitBranch className="text-muted-foreground" />
        <h2 className="flex min-w-0 flex-1 text-lg font-semibold select-text">
          <ExactText>{branch ?? 'Detached HEAD'}</ExactText>
        </h2>
        <Badge tone={tone} icon={STATUS_ICONS[tone]} className="flex-none">
          {label}
        </Badge>
      </header>
      <p className="mt-0.5 wrap-anywhere text-muted-foreground">{withVisibleControls(currentBranchSummary(overview))}</p>
      <Facts className="mt-3 @max-[560px]:grid-cols-2">
        <Fact label={upstream ? `vs ${withVisibleControls(upstream)}` : 'Upstream'}>
          <AheadBehindBadges stale={stale} ahead={current.ahead} behind={current.behind} base={upstream} none="No upstream" />
        </Fact>
        <Fact label={`vs ${base}`}>
          <AheadBehindBadges
            stale={stale}
            ahead={current.aheadOfDefault}
            behind={current.behindDefault}
            base={base}
            none="Not on origin"
          />
        </Fact>
        <Fact label={<span title={`Local ${local.name} vs ${base}`}>Local {local.name}</span>}>
          <AheadBehindBadges
            stale={stale}
            ahead={local.ahead}
            behind={local.behind}
            base={base}
            none={local.exists ? 'Not on origin' : 'No local branch'}
          />
        </Fact>
        <Fact label="Working tree">
          {current.treeError ? <Badge tone="warning">Unknown</Badge> : <WorkingTreeBadge tree={current.tree} />}
        </Fact>
      </Facts>
    </section>
  );
}
