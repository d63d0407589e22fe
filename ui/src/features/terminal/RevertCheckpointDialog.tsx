// Shows what going back to a checkpoint would change, does it, and can add a comment about it to the task.
import { useMemo, useState } from 'react';
import type { Checkpoint, CheckpointChanges, RevertResult } from '#contract/checkpoints.js';
import { taskKeyOf } from '#contract/task.js';
import { useAnswer } from '../../api/answer.js';
import { tellPage } from '../../api/page-events.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { addPlainComment } from '../../api/tasks.js';
import { Button } from '../../kit/button.js';
import { Dialog, DialogContent } from '../../kit/dialog.js';
import { InlineError } from '../../kit/inline-error.js';
import { Spinner } from '../../kit/spinner.js';
import { toast } from '../../kit/toaster.js';
import { useSaving } from '../../shared/fields/use-saving.js';
import { formatClock } from '../../shared/format/format-time.js';
import { ChangedFilesDiff } from '../git/index.js';
import { revertNote } from './checkpoint-texts.js';

/**
 * Limits what is drawn, not what is reverted. With 450 changed files, the preview shows the first
 * 200 and a note, and the revert still covers all 450.
 */
const REVERT_PREVIEW_FILES = 200;

export interface RevertCheckpointDialogProps {
  scope: string;
  cwd: string;
  checkpoint: Checkpoint;
  /**
   * Without a task the revert works the same, but no note is offered afterwards.
   */
  task: TaskDetail | undefined;
  onClose: () => void;
  /**
   * Called as soon as the revert has succeeded, while the dialog is still open. `onClose` follows
   * separately, when the user leaves.
   */
  onReverted: () => void;
  /** For `onCloseAutoFocus`. */
  returnFocus: (event: Event) => void;
}

/**
 * The shortened note has two causes: the diff arrived already truncated, or there are more files
 * than the limit. Exactly 200 files with a full diff show no note.
 */
function Preview({ changes: { files, diff, truncated } }: { changes: CheckpointChanges }) {
  // Keeps the same array between renders, so the diff view does not get a new `files` prop each
  // time the dialog's busy state changes.
  const shown = useMemo(() => files.slice(0, REVERT_PREVIEW_FILES), [files]);
  if (files.length === 0) return <p className="text-muted-foreground">Nothing changed since this checkpoint.</p>;
  return (
    <>
      <ChangedFilesDiff files={shown} diff={diff} />
      {(truncated || files.length > REVERT_PREVIEW_FILES) && (
        <p className="mt-3 text-muted-foreground">The preview is shortened; the revert still covers every changed file.</p>
      )}
    </>
  );
}

export function RevertCheckpointDialog(props: RevertCheckpointDialogProps) {
  const { scope, cwd, checkpoint, task, onClose, onReverted, returnFocus } = props;
  const { n, label, at } = checkpoint;
  // Asked again when the scope, folder or checkpoint number changes, but not after the revert.
  // `changes` therefore still lists the files as they differed before it, which the task note
  // needs.
  const { value: changes, error, loading, reload } = useAnswer(() => window.qv.checkpoints.diff(scope, cwd, n), [scope, cwd, n]);
  // Undefined until a revert has succeeded. Its presence switches the footer from Cancel and
  // Revert to the note and Done buttons.
  const [result, setResult] = useState<RevertResult>();
  // Shared by the revert and the note, which are never offered together.
  const [busy, save] = useSaving();

  // If the call fails, nothing after it runs: no result is stored, nobody is told of a change, and
  // the footer keeps its Revert button for another try.
  async function revert(): Promise<void> {
    const reverted = await window.qv.checkpoints.revert(scope, cwd, n);
    setResult(reverted);
    onReverted();
    tellPage('qv:worktree-changed', task?.uniq_id);
    toast.success(`Reverted to checkpoint ${n}. Undo it from checkpoint ${reverted.undo}.`);
  }
  async function addNote(toTask: TaskDetail, note: string): Promise<void> {
    // The success message is inside the saved function, after the await, so it appears only once
    // the comment has been added. On failure the dialog stays open and the note can be sent again.
    const isAdded = await save(async () => {
      await addPlainComment(toTask.id, note, toTask.source);
      toast.success(`Note added to ${taskKeyOf(toTask)}.`);
    });
    if (isAdded) onClose();
  }

  // Revert is disabled while the comparison is loading, when it has failed without a result, and
  // when it found no changed files.
  const footer = result ? (
    <>
      {task && changes && (
        <Button busy={busy} onClick={() => void addNote(task, revertNote(checkpoint, result, changes.files))}>
          Add note to {taskKeyOf(task)}
        </Button>
      )}
      <Button kind="primary" onClick={onClose}>
        Done
      </Button>
    </>
  ) : (
    <>
      <Button onClick={onClose}>Cancel</Button>
      <Button kind="danger" busy={busy} disabled={!changes?.files.length} onClick={() => void save(revert)}>
        Revert files
      </Button>
    </>
  );

  // `open` is constant, so the dialog cannot hide itself. It goes away when the parent stops
  // rendering it in response to `onClose`.
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        title={`Revert to checkpoint ${n}`}
        description={`${label} at ${formatClock(at)}. Files changed since then are put back, files created since are removed. Ignored files, the index and stashes are left alone.`}
        footer={footer}
        onCloseAutoFocus={returnFocus}
        className="[--width:820px]"
      >
        {error && <InlineError message={error} onRetry={reload} retrying={loading} />}
        {!error && !changes && (
          <p className="flex items-center gap-2 text-muted-foreground">
            <Spinner />
            Comparing with the working folder
          </p>
        )}
        {changes && <Preview changes={changes} />}
      </DialogContent>
    </Dialog>
  );
}
