import type { FunctionComponent } from 'react';
import { ComingView } from '../../shared/tabs/ComingView.js';

export interface RepoSyncViewProps {
  active: boolean;
}

export const RepoSyncView: FunctionComponent<RepoSyncViewProps> = () => (
  <ComingView kind="repos" what="The state of your repositories" />
);
