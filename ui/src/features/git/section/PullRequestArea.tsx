/*
 * Shows the pull request of a task's branch, a button to create one, or a hint about what is in
 * the way. The conditions are checked in turn: a GitHub remote, a finished lookup, an installed
 * CLI and a confirmed login. The first that is not met decides the hint, and the code after it can
 * rely on those before. An error of the lookup is shown above whatever follows.
 */
import { useState } from 'react';
import { GitPullRequestCreate } from 'lucide-react';
import {
  SIGN_IN_UNCONFIRMED,
  type PullRequestInput,
  type PullRequestView,
  type TaskBranchState,
  type TaskRepositoryState,
} from '#contract/taskgit.js';
import { addTaskComment } from '../../../api/tasks.js';
import { Button } from '../../../kit/button.js';
import { InlineError } from '../../../kit/inline-error.js';
import { toast } from '../../../kit/toaster.js';
import { PullRequestDialog } from '../dialogs/PullRequestDialog.js';
import { PullRequestCard } from './PullRequestCard.js';
import { ShellButton } from './ShellButton.js';
import type { TaskGit } from './use-task-git.js';

interface PullRequestAreaProps {
  git: TaskGit;
  state: TaskRepositoryState;
  branch: TaskBranchState;
}

function NewPullRequest({ git, state, branch }: PullRequestAreaProps) {
  const { task, projectKey, identity } = git;
  const [open, setOpen] = useState(false);

  // Throws for null, so that the one `catch` in `create` covers both a pull request that is not
  // visible yet and a comment that fails.
  async function postLinkTo(pr: PullRequestView | null) {
    if (!pr) throw new Error('GitHub does not show the pull request yet.');
    await addTaskComment(task.id, `Opened pull request #${pr.number}${pr.url ? `: ${pr.url}` : ''}`, task.source);
  }

  async function create(input: PullRequestInput, postLink: boolean) {
    const created = await git.run('pr', async () => {
      const pr = await window.qv.taskGit.createPullRequest(projectKey, input);
      // The pull request exists by now, so a failed comment is caught here and told in a toast. If
      // it made the whole run fail, the dialog would stay open and invite a second creation.
      if (postLink) await postLinkTo(pr).catch(() => toast.error('The pull request was created, but the task comment failed.'));
      toast.success('Pull request created');
    });
    // After a failure the dialog stays open and shows `git.error`.
    if (created) setOpen(false);
    return created;
  }

  return (
    <>
      <Button size="sm" icon={<GitPullRequestCreate />} disabled={git.running !== null} onClick={() => setOpen(true)}>
        Create pull request
      </Button>
      <PullRequestDialog
        open={open}
        onOpenChange={setOpen}
        draftKey={`pull request of ${branch.name} task ${task.source} ${task.id}`}
        state={state}
        task={identity}
        source={task.source}
        branch={branch.name}
        busy={git.running === 'pr'}
        error={git.error}
        onCreate={create}
      />
    </>
  );
}

function PullRequestOrHint(props: PullRequestAreaProps) {
  const { git, state, branch } = props;
  const { lookup } = git;
  const hint = 'text-muted-foreground';
  if (!state.repo.github)
    return <p className={hint}>The origin remote is not on GitHub, so pull requests are not available here.</p>;
  if (!lookup) return <p className={hint}>Asking GitHub about the pull request...</p>;
  if (!lookup.gh.installed) return <p className={hint}>Install the GitHub CLI (gh) to open and merge pull requests from here.</p>;
  // Has to come before the next check, or a login that could not be confirmed might be answered
  // with the advice to sign in.
  if (lookup.gh.unconfirmed) return <p className={hint}>{SIGN_IN_UNCONFIRMED}</p>;
  if (!lookup.gh.authenticated)
    return (
      <>
        <p className={hint}>
          Sign the GitHub CLI in once: run <code className="font-mono text-sm text-foreground">gh auth login</code> in a terminal.
          The app uses its login and stores nothing.
        </p>
        <ShellButton cwd={state.repo.root} branch={branch.name}>
          Open terminal
        </ShellButton>
      </>
    );
  const { pr } = lookup;
  // An open or draft pull request rules out another one, and so does a merged one unless
  // `isOutgrown` is set. After a closed one, both its card and the button are shown.
  const canOpenNext = !pr || pr.state === 'CLOSED' || lookup.isOutgrown;
  // The key gives another pull request a fresh card, so an open merge dialog or its remembered
  // copy is not carried over.
  return (
    <>
      {pr && <PullRequestCard key={pr.number} git={git} pr={pr} branch={branch} />}
      {canOpenNext && <NewPullRequest {...props} />}
    </>
  );
}

/** The branch's pull request, the button that creates one, or why that is not possible. */
export const PullRequestArea = (props: PullRequestAreaProps) => (
  <div className="flex flex-col items-start gap-2 border-t pt-2.5">
    {props.git.lookup?.prError && <InlineError message={props.git.lookup.prError} className="w-full wrap-anywhere" />}
    <PullRequestOrHint {...props} />
  </div>
);
