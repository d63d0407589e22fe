import { ComingView } from '../../shared/tabs/ComingView.js';

export const InboxView = () => <ComingView kind="inbox" what="Your inbox" />;
