/*
 * Shows the git side of one task as a card. Section calls useTaskGit once and passes the object it
 * returns down, so the header, the refresh button, the content and the error line all read the
 * same state. From that state Content chooses between a placeholder, the folder choice, the form
 * for a new branch, and the existing branch with its pull request.
 */
import { GitBranch } from 'lucide-react';
import type { TaskDetail } from '../../api/task-detail.js';
import { InlineError } from '../../kit/inline-error.js';
import { RefreshButton } from '../../kit/refresh-button.js';
import { SectionCard } from '../../kit/section-card.js';
import { Skeleton } from '../../kit/skeleton.js';
import { BranchRow } from './section/BranchRow.js';
import { FolderChoice } from './section/FolderChoice.js';
import { NewBranch } from './section/NewBranch.js';
import { PullRequestArea } from './section/PullRequestArea.js';
import { useTaskGit, type TaskGit } from './section/use-task-git.js';

interface TaskGitSectionProps {
  task: TaskDetail;
  /** For a narrow pane. */
  compact?: boolean;
}

function Content({ git, compact }: { git: TaskGit; compact: boolean }) {
  const { state } = git;
  // With neither state nor error a skeleton fills the space. After an error this draws nothing,
  // because Section prints the message below the content.
  if (!state) return !git.error && <Skeleton className="h-6 w-2/3" />;
  if (!state.repo) return <FolderChoice git={git} state={state} />;
  const { branch, detectedFrom } = state;
  return (
    <>
      {detectedFrom && (
        <p className="wrap-anywhere text-muted-foreground">
          Found this repository inside {detectedFrom} and linked it to the project.
        </p>
      )}
      {branch ? (
        <>
          <BranchRow git={git} branch={branch} />
          <PullRequestArea git={git} state={state} branch={branch} />
        </>
      ) : (
        <NewBranch git={git} state={state} compact={compact} />
      )}
    </>
  );
}

/** The clicked button may be at the edge of the visible area. */
const bringIntoSight = (box: HTMLElement | null) => box?.scrollIntoView({ block: 'nearest' });

function Section({ task, compact = false }: TaskGitSectionProps) {
  const git = useTaskGit(task);
  // Undefined until the state has arrived, and also for a repository without GitHub data; the
  // header then holds just the refresh button.
  const github = git.state?.repo?.github;
  const actions = (
    <>
      {github && <span className="mr-1 max-w-44 truncate text-sm">{`${github.owner}/${github.repo}`}</span>}
      <RefreshButton loading={git.loading} onRefresh={() => void git.reload()} />
    </>
  );
  // An error is added below the content and doesn't replace it, so a failed reload leaves the last
  // state readable. Busy is reported only while there is no state yet.
  return (
    <SectionCard title="Git" icon={<GitBranch />} actions={actions} className="[&_h2]:uppercase">
      <div ref={git.box} aria-busy={!git.state && git.loading} className="late-buttons @container flex flex-col gap-2.5">
        <Content git={git} compact={compact} />
        {git.error && <InlineError ref={git.isRefused ? bringIntoSight : null} message={git.error} className="wrap-anywhere" />}
      </div>
    </SectionCard>
  );
}

/** A task's branch, changes and pull request. Each task gets a new component, so no form or late answer gets into another one. */
export const TaskGitSection = ({ task, ...props }: TaskGitSectionProps) => (
  <Section key={`${task.source} ${task.project.uniq_id} ${task.uniq_id}`} task={task} {...props} />
);
