import { ComingView } from '../../shared/ComingView.js';

export const AutomationsView = () => <ComingView kind="automations" what="Your automations" />;
