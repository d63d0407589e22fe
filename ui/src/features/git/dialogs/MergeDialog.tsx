/*
 * Asks how a pull request should be merged and whether its branch should be deleted, then hands
 * both answers to `onMerge`. Conflicts, failing checks and unpushed commits only produce warnings;
 * the Merge button stays usable. The parent owns `open`, `busy` and `error`, and has to close the
 * dialog after a successful merge.
 */
import { useState } from 'react';
import { TriangleAlert } from 'lucide-react';
import { counted } from '#contract/counted.js';
import type { MergeMethod, PullRequestView } from '#contract/taskgit.js';
import { Button } from '../../../kit/button.js';
import { Callout } from '../../../kit/callout.js';
import { Checkbox } from '../../../kit/checkbox.js';
import { Dialog, DialogCancel, DialogContent } from '../../../kit/dialog.js';
import { InlineError } from '../../../kit/inline-error.js';
import { Select } from '../../../kit/select.js';
import { BranchName } from '../BranchName.js';

const MERGE_METHOD_OPTIONS: { value: MergeMethod; label: string }[] = [
  { value: 'squash', label: 'Squash and merge' },
  { value: 'merge', label: 'Create a merge commit' },
  { value: 'rebase', label: 'Rebase and merge' },
];

interface MergeDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  pr: PullRequestView;
  /** The number of commits that were not pushed. */
  unpushed: number;
  busy: boolean;
  /** The last error of the section. The dialog covers the section, so it also shows the error of its own merge. */
  error: string | null;
  /** Resolves to whether it succeeded. */
  onMerge: (method: MergeMethod, deleteRemote: boolean) => Promise<boolean>;
}

/**
 * Names one obstacle at most: with a conflict and two failed checks, only the conflict is
 * reported. Null means that there is nothing to warn about.
 */
function obstacleOf({ mergeable, checks }: PullRequestView): string | null {
  if (mergeable === 'CONFLICTING') return 'The branch has conflicts with the base.';
  return checks.failed > 0 ? `${counted(checks.failed, 'check')} failing.` : null;
}

export function MergeDialog({ open, onOpenChange, pr, unpushed, busy, error, onMerge }: MergeDialogProps) {
  const [method, setMethod] = useState<MergeMethod>('squash');
  const [deleteRemote, setDeleteRemote] = useState(true);
  // True after a failed merge from this dialog. `error` may stem from another action of the
  // section, so it is shown only while this is set.
  const [failed, setFailed] = useState(false);
  // Setting state while rendering makes React render again at once, and the condition is false by
  // then, so it does not loop. It also covers a merge that fails after the dialog was closed: the
  // flag is cleared right away and the next opening starts without an error. The chosen method and
  // the checkbox are not reset here.
  if (failed && !open) setFailed(false);
  const obstacle = obstacleOf(pr);
  // Failure has to arrive as `false`; a rejected promise would skip `setFailed` and no error would
  // appear in the dialog.
  const merge = async () => setFailed(!(await onMerge(method, deleteRemote)));
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        title={`Merge #${pr.number}?`}
        description={
          <>
            Merges <BranchName>{pr.head}</BranchName> into <BranchName>{pr.base}</BranchName> on GitHub. This cannot be undone
            from here.
          </>
        }
        footer={
          <>
            <DialogCancel />
            <Button kind="primary" busy={busy} onClick={() => void merge()}>
              Merge
            </Button>
          </>
        }
      >
        <div className="flex flex-col gap-3">
          {obstacle && (
            <Callout tone="danger" icon={<TriangleAlert />}>
              {obstacle} GitHub may refuse the merge.
            </Callout>
          )}
          {unpushed > 0 && (
            <Callout tone="warning" icon={<TriangleAlert />}>
              GitHub lacks {counted(unpushed, 'commit')} of this branch, which will not be merged.
            </Callout>
          )}
          <Select
            aria-label="Merge method"
            className="w-full"
            options={MERGE_METHOD_OPTIONS}
            value={method}
            onChange={chosen => setMethod(chosen as MergeMethod)}
          />
          <Checkbox checked={deleteRemote} onCheckedChange={checked => setDeleteRemote(checked === true)}>
            Delete the branch on GitHub after merging
          </Checkbox>
          {failed && error && <InlineError message={error} className="wrap-anywhere" />}
        </div>
      </DialogContent>
    </Dialog>
  );
}
