/*
 * Wraps the changes view of a task in a tall dialog. The review notes come from the draft store
 * and are handed to the view together with their setter, so the dialog keeps no copy of them.
 */
import type { TaskIdentity } from '#contract/task.js';
import { agentFolderOf, type TaskBranchState } from '#contract/taskgit.js';
import type { TaskDetail } from '../../../api/task-detail.js';
import { Dialog, DialogContent } from '../../../kit/dialog.js';
import { lazyView } from '../../../shared/tabs/lazy-view.js';
import { useDraft } from '../../../stores/drafts.js';
import { BranchName } from '../BranchName.js';
import type { ReviewNote } from './review-notes.js';

/**
 * The dynamic import keeps the view's code out of the initial load.
 */
const TaskChangesView = lazyView(async () => (await import('./TaskChangesView.js')).TaskChangesView);

interface ChangesDialogProps {
  open: boolean;
  /**
   * Also given to the view as onLeave, so the view can close the dialog itself.
   */
  onClose: () => void;
  task: TaskDetail;
  identity: TaskIdentity;
  branch: TaskBranchState;
}

export function ChangesDialog({ open, onClose, task, identity, branch }: ChangesDialogProps) {
  // The key holds source and id, so tasks with the same id in different sources don't share notes.
  const [notes, setNotes] = useDraft<readonly ReviewNote[]>(`review notes task ${task.source} ${task.id}`, []);
  // Uncommitted changes decide the first mode: with them the view starts on the working changes,
  // without them on the whole branch.
  return (
    <Dialog open={open} onOpenChange={onClose}>
      <DialogContent
        title="Changes"
        className="top-[4vh]! h-[92vh] max-h-none! [--width:1280px]"
        description={
          <>
            Code changes on <BranchName>{branch.name}</BranchName>, read from your local checkout.
          </>
        }
      >
        <TaskChangesView
          task={task}
          identity={identity}
          initialMode={branch.changed ? 'working' : 'branch'}
          cwd={agentFolderOf(branch)}
          notes={notes}
          setNotes={setNotes}
          onLeave={onClose}
        />
      </DialogContent>
    </Dialog>
  );
}
