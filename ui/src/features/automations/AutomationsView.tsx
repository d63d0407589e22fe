import { ComingView } from '../../shared/ComingView.js';

export const AutomationsView = () => <ComingView what="Your automations" />;
