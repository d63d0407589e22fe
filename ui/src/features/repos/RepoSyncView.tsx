/*
 * Puts the Git Sync page together: a repository picker and refresh button on top, and below them
 * the sections for the selected repository. useRepoSync supplies the data and the actions, and the
 * sections get the overview through props. One clock value is passed down, so all ages on the page
 * agree. The page has three states: no repositories, an overview to show, or a placeholder or
 * error in its place.
 */
import { CloudOff, FolderGit2, RefreshCw, TriangleAlert } from 'lucide-react';
import type { LinkedRepo, RepoOverview } from '#contract/reposync.js';
import { Button } from '../../kit/button.js';
import { Callout } from '../../kit/callout.js';
import { EmptyState } from '../../kit/empty-state.js';
import { InlineError } from '../../kit/inline-error.js';
import { BlocksPlaceholder } from '../../kit/placeholders.js';
import { Select } from '../../kit/select.js';
import { View, ViewBody, ViewHeader } from '../../kit/view.js';
import { lastPathSegment } from '../../shared/agents/agent-sessions.js';
import { timeAgo } from '../../shared/format/format-time.js';
import { useNow } from '../../shared/format/use-now.js';
import { openSettings } from '../../shared/tabs/open-settings.js';
import { BranchTable } from './BranchTable.js';
import { CurrentBranchCard } from './CurrentBranchCard.js';
import { NextStepsSection } from './NextStepsSection.js';
import { PullRequestLists } from './PullRequestLists.js';
import { useRepoSync } from './use-repo-sync.js';

/**
 * Half a minute, handed to useNow for the clock that the ages are measured against.
 */
const CLOCK_MS = 30_000;

/**
 * Two folders can end up with the same label, so the selection goes by projectKey and not by the
 * text shown.
 */
const repoOption = ({ projectKey, github, root }: LinkedRepo) => ({
  value: projectKey,
  label: github ? `${github.owner}/${github.repo}` : lastPathSegment(root),
});

/**
 * The two warnings are independent and can appear together, and neither hides the sections below.
 * The message loses one trailing full stop because the sentence adds its own: "offline." would
 * otherwise end in two.
 */
function Overview({ overview, now }: { overview: RepoOverview; now: number }) {
  return (
    <ViewBody>
      {overview.fetchError && (
        <Callout tone="warning" icon={<CloudOff />}>
          Could not fetch from origin: {overview.fetchError.replace(/\.$/, '')}.
          <span className="text-muted-foreground"> Showing what the clone already knows.</span>
        </Callout>
      )}
      {overview.current.treeError && (
        <Callout tone="warning" icon={<TriangleAlert />} className="wrap-anywhere">
          Could not read the working tree: {overview.current.treeError}
        </Callout>
      )}
      <CurrentBranchCard overview={overview} />
      <NextStepsSection overview={overview} />
      <BranchTable overview={overview} now={now} />
      <PullRequestLists lists={overview.github} now={now} />
    </ViewBody>
  );
}

/** How each linked repository compares with origin and GitHub, and what to do next. It changes nothing in the repositories. */
export function RepoSyncView() {
  // The list of repositories and the overview of the selected one each have their own loading flag
  // and error. reposError is shown only in the empty state below, and error only in the main view.
  const { repos, reposError, reposLoading, reloadRepos, selected, select, overview, loading, error, refresh } = useRepoSync();
  const now = useNow(CLOCK_MS);

  // True only for a list that is there and empty. While repos is not set yet the comparison is
  // false, and the main view shows its placeholder. A list can also be empty along with an error,
  // which then replaces the usual title.
  if (repos?.length === 0)
    return (
      <View>
        <ViewHeader title="Git Sync" />
        <EmptyState
          className="flex-1"
          icon={<FolderGit2 />}
          title={reposError ?? 'No project has a linked code folder with a git repository.'}
          action={
            <div className="flex flex-wrap justify-center gap-2">
              <Button onClick={() => openSettings('folders')}>Open Settings, Folders</Button>
              <Button kind="quiet" icon={<RefreshCw />} busy={reposLoading} onClick={reloadRepos}>
                Check again
              </Button>
            </div>
          }
        />
      </View>
    );

  // The key on Overview remounts the sections when another repository is shown, so steps unfolded
  // for one do not stay unfolded for the next. A refresh keeps the same root and with it that
  // state. An error does not remove an overview that is present; it only suppresses the
  // placeholder.
  return (
    <View>
      <ViewHeader
        title="Git Sync"
        status={overview && (overview.fetchedAt ? `Fetched ${timeAgo(overview.fetchedAt, now)}` : 'Not fetched')}
        actions={
          <Button kind="quiet" icon={<RefreshCw />} disabled={!selected} busy={loading} onClick={refresh}>
            Refresh
          </Button>
        }
      >
        {repos && (
          <Select
            aria-label="Repository"
            placeholder="Repository"
            className="w-auto max-w-64"
            options={repos.map(repoOption)}
            value={selected ?? undefined}
            onChange={select}
          />
        )}
      </ViewHeader>
      {error && <InlineError strip message={error} />}
      {overview ? (
        <Overview key={overview.repo.root} overview={overview} now={now} />
      ) : (
        !error && <BlocksPlaceholder heights={repos ? [120, 240] : [32]} />
      )}
    </View>
  );
}
