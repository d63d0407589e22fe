import { ComingView } from '../../shared/ComingView.js';

export const AgentBoardView = () => <ComingView what="The work of your agents" />;
