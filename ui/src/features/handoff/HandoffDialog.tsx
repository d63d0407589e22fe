import type { Source } from '../../api/source.js';
import { Dialog, DialogContent } from '../../kit/dialog.js';

export interface HandoffDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  task: { id: number; key: string; title: string; source: Source };
  /** The terminal session of an agent that can be asked to write the handoff. */
  agentSessionKey?: string | undefined;
  agentName?: string | undefined;
}

/** Hands a task on to the next person. */
export const HandoffDialog = ({ open, onOpenChange, task }: HandoffDialogProps) => (
  <Dialog open={open} onOpenChange={onOpenChange}>
    <DialogContent title={`Hand off ${task.key}`} description={<span className="line-clamp-1">{task.title}</span>}>
      <p className="text-muted-foreground">This version cannot hand tasks off yet.</p>
    </DialogContent>
  </Dialog>
);
