/*
 * Offers to create a branch for a task, first as a hint with a button, then as a form. The fields'
 * state lives above the switch between the two, so what was typed is still there after Cancel and
 * a new start. Submitting runs the bridge call through `git.run`, and the form closes only if that
 * reports success.
 */
import { useState, type SubmitEvent } from 'react';
import { GitBranchPlus } from 'lucide-react';
import type { TaskRepositoryState } from '#contract/taskgit.js';
import { Button } from '../../../kit/button.js';
import { Checkbox } from '../../../kit/checkbox.js';
import { closeOnEscape } from '../../../kit/close-on-escape.js';
import { cx } from '../../../kit/cx.js';
import { Field } from '../../../kit/field.js';
import { TextField } from '../../../kit/text-field.js';
import { toast } from '../../../kit/toaster.js';
import { BranchSelect } from '../BranchSelect.js';
import type { TaskGit } from './use-task-git.js';

interface NewBranchProps {
  git: TaskGit;
  state: TaskRepositoryState;
  compact: boolean;
}

/** For a task without a branch. */
export function NewBranch({ git, state, compact }: NewBranchProps) {
  const { suggestedBranch, repo } = state;
  const [formOpen, setFormOpen] = useState(false);
  // Undefined until the user types, so the field follows the suggestion until then. An emptied
  // field is '' and not undefined, so the suggestion does not jump back in.
  const [typed, setTyped] = useState<string>();
  const [base, setBase] = useState(repo.defaultBranch);
  const [worktree, setWorktree] = useState(true);
  // Trimmed for the request and the checks, while the field shows the text as typed. Spaces alone
  // count as no name.
  const name = (typed ?? suggestedBranch).trim();
  // Origin's default branch may have another name now, which only the main process can find out.
  const chosenBase = base === repo.defaultBranch ? undefined : base;
  const close = () => setFormOpen(false);

  async function create(event: SubmitEvent) {
    // Otherwise the browser would submit the form itself and load a page.
    event.preventDefault();
    // The submit button's own state covers an empty name and a running 'branch' action; this also
    // stops a submit during any other action.
    if (!name || git.running) return;
    const created = await git.run('branch', async () => {
      await window.qv.taskGit.createBranch(git.projectKey, git.identity, { base: chosenBase, name, worktree });
      toast.success(`Created ${name}`);
    });
    // After a failure the form stays open with its input, ready for another try.
    if (created) close();
  }

  if (!formOpen)
    return (
      <div className={cx('flex gap-2', compact ? 'flex-col items-start' : 'flex-wrap items-center justify-between')}>
        <p className="text-muted-foreground">No branch for this task yet.</p>
        <Button size="sm" icon={<GitBranchPlus />} onClick={() => setFormOpen(true)}>
          Create branch
        </Button>
      </div>
    );
  return (
    <form onSubmit={event => void create(event)} onKeyDown={closeOnEscape(close)} className="flex flex-col gap-2">
      <div className="grid grid-cols-1 gap-2 @min-[440px]:grid-cols-[minmax(0,2fr)_minmax(0,1fr)]">
        <Field label="Branch name">
          <TextField
            autoFocus
            className="w-full"
            spellCheck={false}
            value={typed ?? suggestedBranch}
            onChange={e => setTyped(e.target.value)}
          />
        </Field>
        <Field label="From">
          <BranchSelect state={state} value={base} onChange={setBase} />
        </Field>
      </div>
      <Checkbox checked={worktree} onCheckedChange={checked => setWorktree(checked === true)}>
        In its own worktree (keeps your current checkout as it is)
      </Checkbox>
      <div className="flex gap-1.5">
        <Button type="submit" size="sm" kind="primary" busy={git.running === 'branch'} disabled={!name}>
          Create branch
        </Button>
        <Button size="sm" kind="quiet" onClick={close}>
          Cancel
        </Button>
      </div>
    </form>
  );
}
