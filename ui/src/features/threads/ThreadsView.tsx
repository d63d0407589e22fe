import { ComingView } from '../../shared/tabs/ComingView.js';

export const ThreadsView = () => <ComingView kind="threads" what="The AI threads of your tasks" />;
