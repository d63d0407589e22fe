import { ComingView } from '../../shared/ComingView.js';

export const TasksView = () => <ComingView what="The tasks of this project" />;
