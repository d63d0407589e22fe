/*
 * Shows the pull requests of a repository in three lists under one card, or a reason why GitHub
 * could not be used. One table describes the lists, and a single loop renders each from its entry.
 * Ages are measured against the time passed in by the parent, so they move on when it renders
 * again with a later one.
 */
import { GitPullRequest } from 'lucide-react';
import type { GithubOverview, OverviewPullRequest } from '#contract/reposync.js';
import { Badge } from '../../kit/badge.js';
import { Callout } from '../../kit/callout.js';
import { cx } from '../../kit/cx.js';
import { SectionCard } from '../../kit/section-card.js';
import { timeAgo } from '../../shared/format/format-time.js';
import { PullRequestChip } from './PullRequestChip.js';

/**
 * Each entry names the field of GithubOverview to list and the date its age is taken from, which
 * is the merge date for merged ones. "as const" keeps these names as literal types, so that
 * lists[member] and pr[time] type-check. The 14 days are only wording here; no filter in this
 * component applies them.
 */
const LISTS = [
  { title: 'Yours, open', member: 'mineOpen', time: 'updatedAt', empty: 'You have no open pull requests.' },
  { title: 'Others, open', member: 'othersOpen', time: 'updatedAt', empty: 'No open pull requests from others.' },
  { title: 'Recently merged', member: 'recentlyMerged', time: 'mergedAt', empty: 'Nothing merged in the last 14 days.' },
] as const;

/**
 * The title and author can be in a right-to-left script. dir="auto" gives the title its own
 * direction, and bdi keeps the author's name from reordering the comma and age after it.
 */
const PullRequestRow = ({ pr, age }: { pr: OverviewPullRequest; age: string }) => (
  <li className={cx('flex h-8 items-center gap-2 px-3', pr.isNew && 'bg-violet/5')}>
    <span className="flex min-w-17 flex-none">
      <PullRequestChip pr={pr} />
    </span>
    <span dir="auto" title={pr.title} className="truncate">
      {pr.title}
    </span>
    {pr.isNew && (
      <Badge tone="accent" className="flex-none">
        New
      </Badge>
    )}
    <span className="ml-auto flex-none text-sm text-muted-foreground @max-[520px]:hidden">
      <bdi>{pr.author ?? 'unknown'}</bdi>, {age}
    </span>
  </li>
);

export function PullRequestLists({ lists, now }: { lists: GithubOverview; now: number }) {
  // The lists are read only if available is true. Otherwise the reason takes their place, or a
  // general sentence if it is null.
  const { available, account, reason } = lists;
  return (
    <SectionCard
      title="Pull requests"
      icon={<GitPullRequest />}
      actions={account && <span className="pr-1.5 text-sm">as {account}</span>}
      flush={available}
    >
      {available ? (
        LISTS.map(({ title, member, time, empty }) => (
          <section key={member} aria-label={title} className="py-1 not-first:border-t">
            <h3 className="px-3 py-1 text-sm text-muted-foreground">
              <span className="font-medium text-foreground">{title}</span> {lists[member].length}
              {lists[member].length === 0 && ` - ${empty}`}
            </h3>
            <ul>
              {lists[member].map(pr => (
                <PullRequestRow key={pr.number} pr={pr} age={timeAgo(pr[time], now)} />
              ))}
            </ul>
          </section>
        ))
      ) : (
        <Callout className="wrap-anywhere">
          {reason ?? 'GitHub is not available.'} Local branch data above is still current.
        </Callout>
      )}
    </SectionCard>
  );
}
