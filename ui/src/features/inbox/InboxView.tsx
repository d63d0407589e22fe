import { ComingView } from '../../shared/ComingView.js';

export const InboxView = () => <ComingView what="Your inbox" />;
