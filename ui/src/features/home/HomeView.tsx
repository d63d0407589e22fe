import { ComingView } from '../../shared/tabs/ComingView.js';

export const HomeView = () => <ComingView kind="home" what="Your chats with agents" />;
