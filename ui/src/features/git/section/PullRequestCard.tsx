/*
 * Shows one pull request with its state, the counts of its checks and its buttons, and carries out
 * the merge. The counts come with `pr`, while the single checks are fetched separately and again
 * whenever the head commit or the counts change. Pressing Merge copies `pr` into `toMerge`, and
 * both the dialog and the request work from that copy, whatever newer state arrives in the
 * meantime. The merge goes through `git.run`, so the button is disabled while any other git action
 * is running.
 */
import { useState } from 'react';
import { ExternalLink, GitMerge } from 'lucide-react';
import { agentFolderOf, type MergeMethod, type PullRequestView, type TaskBranchState } from '#contract/taskgit.js';
import { withVisibleControls } from '#contract/text.js';
import { useAnswer } from '../../../api/answer.js';
import { Badge } from '../../../kit/badge.js';
import { Button } from '../../../kit/button.js';
import { toast } from '../../../kit/toaster.js';
import { useSteady } from '../../../kit/use-steady.js';
import { MergeDialog } from '../dialogs/MergeDialog.js';
import { pullRequestState } from '../pull-request-state.js';
import { PullRequestChecksPanel } from './PullRequestChecksPanel.js';
import type { TaskGit } from './use-task-git.js';

/**
 * Decides together whether "No checks" is shown, whether the single checks are fetched and whether
 * their panel appears, so the three can't disagree.
 */
const hasChecks = ({ checks }: PullRequestView) => checks.passed + checks.failed + checks.pending > 0;

function Standing({ pr }: { pr: PullRequestView }) {
  const { passed, failed, pending } = pr.checks;
  // The decision is turned into plain words: "CHANGES_REQUESTED" becomes "changes requested".
  return (
    <p className="flex flex-wrap gap-x-3 text-sm text-muted-foreground">
      {!hasChecks(pr) && <span>No checks</span>}
      {failed > 0 && <span className="text-destructive">{failed} failing</span>}
      {pending > 0 && <span>{pending} pending</span>}
      {passed > 0 && <span>{passed} passed</span>}
      {pr.reviewDecision && <span>{pr.reviewDecision.toLowerCase().replaceAll('_', ' ')}</span>}
      {pr.mergeable === 'CONFLICTING' && <span className="text-destructive">has conflicts</span>}
    </p>
  );
}

interface PullRequestCardProps {
  git: TaskGit;
  pr: PullRequestView;
  branch: TaskBranchState;
}

export function PullRequestCard({ git, pr, branch }: PullRequestCardProps) {
  const [merging, setMerging] = useState(false);
  // The user agrees to merge what the dialog shows, not what is pushed meanwhile.
  const [toMerge, setToMerge] = useState(pr);
  const { label, tone, icon: Icon } = pullRequestState(pr.state);
  const { number, url } = pr;
  const isDraft = pr.state === 'DRAFT';
  // A draft counts as open, so its Merge button is visible but disabled, with a title that says
  // why. The dialog depends on this too and closes once the pull request is merged or closed.
  const isOpen = pr.state === 'OPEN' || isDraft;
  const checks = useAnswer(
    hasChecks(pr) && (() => window.qv.taskGit.prChecks(git.projectKey, number)),
    [git.projectKey, number, hasChecks(pr)], // after a push there are no checks for a while, and the old ones must not be shown again
    { reloadOn: JSON.stringify([pr.headSha, pr.checks]) }, // otherwise the rows would contradict the numbers above them
  );
  // A check that fails gets a button, which would move the ones below it under the pointer.
  const { value, onPointerMove } = useSteady(checks.value);

  async function merge(method: MergeMethod, deleteRemote: boolean) {
    const accepted = await git.run('merge', async () => {
      // Takes the commit from the copy that the dialog shows, not from the present `pr`.
      const input = { number, branch: branch.name, headSha: toMerge.headSha ?? '', method, deleteRemote };
      // An answer that is null or not yet merged is no failure: the user gets the info toast, the
      // run succeeds and the dialog closes as after a merge.
      const after = await window.qv.taskGit.merge(git.projectKey, input);
      // With a merge queue, GitHub accepts the request and merges later.
      if (after?.number === number && after.state === 'MERGED') toast.success(`Merged #${number}`);
      else toast.info(`GitHub accepted #${number} for merging, but does not show it as merged yet.`);
    });
    // After a failure the dialog stays open and shows `git.error`.
    if (accepted) setMerging(false);
    return accepted;
  }

  // The panel gets the answer with only its `value` replaced by the steadied one. The pointer
  // handler is on the whole card, so movement over any part of it counts.
  return (
    <div role="group" aria-label="Pull request" onPointerMove={onPointerMove} className="flex w-full flex-col gap-2">
      <div className="flex flex-col gap-0.5">
        <div className="flex items-start gap-2">
          <p dir="auto" className="min-w-0 flex-1 font-medium wrap-anywhere select-text">
            <span className="font-mono text-sm font-normal text-muted-foreground">#{number}</span> {pr.title}
          </p>
          <Badge tone={tone} icon={<Icon />} className="flex-none">
            {label}
          </Badge>
        </div>
        <p className="text-sm wrap-anywhere text-muted-foreground">{withVisibleControls(`${pr.head} into ${pr.base}`)}</p>
        <Standing pr={pr} />
      </div>
      {hasChecks(pr) && (
        <PullRequestChecksPanel task={git.task} pr={pr} answer={{ ...checks, value }} checkout={agentFolderOf(branch)} />
      )}
      <div className="flex flex-wrap gap-1.5">
        {url && (
          <Button size="sm" icon={<ExternalLink />} onClick={() => void window.qv.openExternal(url)}>
            Open on GitHub
          </Button>
        )}
        {isOpen && (
          <Button
            size="sm"
            icon={<GitMerge />}
            disabled={git.running !== null || isDraft}
            title={isDraft ? 'Mark the pull request ready for review on GitHub first' : undefined}
            onClick={() => {
              // Copied at each press, since `useState(pr)` took only the value of the first
              // render.
              setToMerge(pr);
              setMerging(true);
              // Not awaited, so the dialog opens at once. It stays busy while `git.loading` is
              // set, so the count of unpushed commits can be renewed before the user confirms.
              void git.reload(); // an agent may have committed since
            }}
          >
            Merge
          </Button>
        )}
      </div>
      <MergeDialog
        open={merging && isOpen}
        onOpenChange={setMerging}
        pr={toMerge}
        unpushed={branch.ahead ?? 0}
        busy={git.running === 'merge' || git.loading}
        error={git.error}
        onMerge={merge}
      />
    </div>
  );
}
