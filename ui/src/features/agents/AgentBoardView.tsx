import { ComingView } from '../../shared/tabs/ComingView.js';

export const AgentBoardView = () => <ComingView kind="agents" what="The work of your agents" />;
