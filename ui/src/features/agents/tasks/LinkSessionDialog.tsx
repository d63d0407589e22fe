/*
 * Asks for a task key or id and links the session to that task. The button and the Enter key both
 * start the same request; success is announced and reported to the parent, and an error leaves the
 * dialog open with its text for another try.
 */
import { useState } from 'react';
import type { BoardSession } from '../../../api/agent-board-records.js';
import { linkSession } from '../../../api/agent-board.js';
import { useNewest } from '../../../api/answer.js';
import { ApiError } from '../../../api/request.js';
import { Button } from '../../../kit/button.js';
import { Dialog, DialogCancel, DialogContent } from '../../../kit/dialog.js';
import { TextField } from '../../../kit/text-field.js';
import { toast } from '../../../kit/toaster.js';
import { agentSourceName } from '../../../shared/format/labels.js';

interface LinkSessionDialogProps {
  session: BoardSession;
  onClose: () => void;
  onLinked: () => void;
}

/**
 * The dialog is open for as long as it is mounted, so the parent must remove it in onClose.
 */
export function LinkSessionDialog({ session, onClose, onLinked }: LinkSessionDialogProps) {
  const [text, setText] = useState('');
  const [busy, setBusy] = useState(false);
  const { begin } = useNewest();
  const taskRef = text.trim();

  async function link() {
    // The button is disabled in these cases, but Enter in the field calls this directly. Text of
    // spaces alone is trimmed to nothing and is not sent.
    if (busy || !taskRef) return;
    const isStillOpen = begin();
    setBusy(true);
    try {
      await linkSession(session.id, taskRef);
      toast.success(`Linked to ${taskRef}`);
      // Meanwhile the dialog may have been closed, and opened for another session.
      if (isStillOpen()) onClose();
      // Runs even if the dialog was closed meanwhile, because the link has been made and the
      // parent needs to know.
      onLinked();
    } catch (error) {
      toast.error(error instanceof ApiError ? error.message : 'Could not link this session.');
    }
    // Reached after success and failure alike, since the catch above does not throw again.
    setBusy(false);
  }

  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        title="Link session to a task"
        description={`${agentSourceName(session.cli)} session on branch ${session.branch ?? 'unknown'}. Enter the task key (e.g. SHORT-123) or task id.`}
        footer={
          <>
            <DialogCancel />
            <Button kind="primary" disabled={busy || !taskRef} onClick={() => void link()}>
              {busy ? 'Linking...' : 'Link task'}
            </Button>
          </>
        }
      >
        <TextField
          aria-label="Task key or task id"
          placeholder="SHORT-123"
          spellCheck={false}
          value={text}
          onChange={event => setText(event.target.value)}
          onKeyDown={event => event.key === 'Enter' && !event.nativeEvent.isComposing && void link()}
        />
      </DialogContent>
    </Dialog>
  );
}
