import { ComingView } from '../../shared/ComingView.js';

export const TodosView = () => <ComingView what="Your to-dos" />;
