import { ComingView } from '../../shared/tabs/ComingView.js';

export const AutomationsView = () => <ComingView kind="automations" what="Your automations" />;
