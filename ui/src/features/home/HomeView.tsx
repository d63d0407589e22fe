import { ComingView } from '../../shared/ComingView.js';

export const HomeView = () => <ComingView what="Your chats with agents" />;
