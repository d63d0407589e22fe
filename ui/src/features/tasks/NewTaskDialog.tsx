import type { FunctionComponent } from 'react';
import type { BacklogPage } from '../../api/backlog.js';

/** What the server says of a task that it has just made. */
export interface CreatedTask {
  id: number;
  uniq_id: string;
  case_no: number;
  title: string;
}

export interface NewTaskDialogProps extends Pick<BacklogPage, 'types' | 'members' | 'sprints'> {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  projectId: number;
  /** Otherwise every task needs a type. */
  hasDefaultType: boolean;
  onCreated: (task: CreatedTask) => void;
  onOpenTask: (task: CreatedTask) => void;
}

export const NewTaskDialog: FunctionComponent<NewTaskDialogProps> = () => null;
