import { ComingView } from '../../shared/ComingView.js';

export const HomeView = () => <ComingView kind="home" what="Your chats with agents" />;
