import { ComingView } from '../../shared/ComingView.js';

export const MyWorkView = () => <ComingView what="The tasks assigned to you" />;
