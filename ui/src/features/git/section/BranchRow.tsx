/*
 * Shows the state of a task's branch with buttons for a terminal, its changes, a commit and a
 * push. Terminal and commit need a checkout, so they appear only if the branch has a worktree. A
 * push goes through `git.run`, which the row shares with the other git actions, while a commit
 * calls the bridge directly and is tracked by a flag in this component. The flag is kept here and
 * not in the dialog, because the dialog can be gone before the commit ends.
 */
import { useCallback, useState } from 'react';
import { ArrowUpFromLine, FileDiff, FolderGit2, GitBranch, GitCommitHorizontal } from 'lucide-react';
import type { CommitInput, TaskBranchState } from '#contract/taskgit.js';
import { Badge } from '../../../kit/badge.js';
import { Button } from '../../../kit/button.js';
import { ExactText } from '../../../kit/exact-text.js';
import { toast } from '../../../kit/toaster.js';
import { ChangesDialog } from '../changes/ChangesDialog.js';
import { CommitDialog } from '../dialogs/CommitDialog.js';
import { ShellButton } from './ShellButton.js';
import type { TaskGit } from './use-task-git.js';

function BranchFacts({ branch }: { branch: TaskBranchState }) {
  // The counts pass through `Boolean` below, since React would print the 0 of a bare `{ahead &&
  // ...}`.
  const { name, local, remote, ahead, behind, changed, lastCommit, worktree } = branch;
  return (
    <div className="flex flex-col gap-0.5">
      <div className="flex flex-wrap items-center gap-x-1.5">
        <span className="flex min-w-0 items-center gap-1.5">
          <GitBranch className="text-muted-foreground" />
          <ExactText className="font-mono text-sm font-medium">{name}</ExactText>
        </span>
        {!remote && <Badge>local only</Badge>}
        {!local && <Badge>remote only</Badge>}
        {Boolean(ahead) && <Badge tone="info">{ahead} to push</Badge>}
        {Boolean(behind) && <Badge tone="warning">{behind} behind</Badge>}
        {Boolean(changed) && <Badge tone="warning">{changed} uncommitted</Badge>}
      </div>
      {lastCommit && (
        <p className="flex items-center gap-1.5 text-sm text-muted-foreground">
          <GitCommitHorizontal />
          <span className="font-mono">{lastCommit.hash}</span>{' '}
          <span dir="auto" title={lastCommit.subject} className="truncate select-text">
            {lastCommit.subject}
          </span>{' '}
          <span className="flex-none @max-[240px]:hidden">({lastCommit.when})</span>
        </p>
      )}
      {worktree && (
        <p className="flex items-center gap-1.5 text-sm text-muted-foreground">
          <FolderGit2 />
          <ExactText keepEnd className="select-text">
            {worktree}
          </ExactText>
        </p>
      )}
    </div>
  );
}

/** The state of the task's branch, and the actions for it on this machine. */
export function BranchRow({ git, branch }: { git: TaskGit; branch: TaskBranchState }) {
  const { task, projectKey, identity } = git;
  const { name, worktree: checkout } = branch;
  // One value for both dialogs, so they can't be open together.
  const [dialog, setDialog] = useState<'changes' | 'commit' | null>(null);
  // Memoized so that the dialogs get the same `onClose` at each render.
  const close = useCallback(() => setDialog(null), []);
  const [committing, setCommitting] = useState(false);
  // A branch that is not on the remote can be pushed whatever its count. Otherwise only a count of
  // exactly 0 hides the button: 2 shows it, and so does a count that is not known.
  const canPush = branch.local && (!branch.remote || branch.ahead !== 0);

  async function push() {
    // If this rejects, the toast is skipped and the error goes on to `git.run`.
    await window.qv.taskGit.push(projectKey, name);
    toast.success(`Pushed ${name}`);
  }

  /** A hook may take longer than the dialog is open. If the dialog were opened again, it would list files that are being committed. */
  async function commit(input: CommitInput) {
    setCommitting(true);
    try {
      // The `await` is needed: with a plain return, `finally` would clear the flag while the
      // commit is still running.
      return await window.qv.taskGit.commit(projectKey, identity, input);
    } finally {
      setCommitting(false);
    }
  }

  // The commit dialog is mounted only while it is open, so its state starts anew each time. The
  // changes dialog stays mounted and is told by `open`.
  return (
    <>
      <BranchFacts branch={branch} />
      <div className="flex flex-wrap gap-1.5">
        {checkout && (
          <ShellButton cwd={checkout} branch={name}>
            Terminal
          </ShellButton>
        )}
        <Button size="sm" icon={<FileDiff />} onClick={() => setDialog('changes')}>
          Changes
        </Button>
        {checkout && (
          <Button
            size="sm"
            icon={<GitCommitHorizontal />}
            busy={committing}
            disabled={git.running !== null}
            onClick={() => setDialog('commit')}
          >
            Commit
          </Button>
        )}
        {canPush && (
          <Button size="sm" icon={<ArrowUpFromLine />} {...git.buttonFor('push')} onClick={() => void git.run('push', push)}>
            Push
          </Button>
        )}
      </div>
      <ChangesDialog open={dialog === 'changes'} onClose={close} task={task} identity={identity} branch={branch} />
      {checkout && dialog === 'commit' && (
        <CommitDialog
          task={task}
          identity={identity}
          head={branch.lastCommit?.hash}
          commit={commit}
          onDone={git.reload}
          onClose={close}
        />
      )}
    </>
  );
}
