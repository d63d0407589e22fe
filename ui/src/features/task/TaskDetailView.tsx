import type { FunctionComponent } from 'react';
import { ComingView } from '../../shared/ComingView.js';

export interface TaskDetailViewProps {
  taskId: number;
  source: 'v4' | undefined;
}

export const TaskDetailView: FunctionComponent<TaskDetailViewProps> = () => <ComingView what="This task" />;
