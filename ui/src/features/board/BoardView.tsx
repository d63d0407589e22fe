import { ComingView } from '../../shared/ComingView.js';

export const BoardView = () => <ComingView what="The sprint board of this project" />;
