import type { FunctionComponent } from 'react';
import { ComingView } from '../../shared/tabs/ComingView.js';

export interface WebTabProps {
  serverOrigin: string;
  path: string;
}

export const WebTab: FunctionComponent<WebTabProps> = () => <ComingView kind="web" what="The pages of your server" />;
