import { ComingView } from '../../shared/ComingView.js';

export const ThreadsView = () => <ComingView what="The AI threads of your tasks" />;
