import { ComingView } from '../../shared/ComingView.js';

export const InboxView = () => <ComingView kind="inbox" what="Your inbox" />;
