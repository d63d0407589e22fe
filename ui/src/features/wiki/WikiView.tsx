import type { FunctionComponent } from 'react';
import { ComingView } from '../../shared/ComingView.js';

export interface WikiViewProps {
  node: string | undefined;
  nodeSource: 'v4' | undefined;
  /** Changes with every request to show the node. */
  at: number | undefined;
}

export const WikiView: FunctionComponent<WikiViewProps> = () => <ComingView kind="wiki" what="The wiki" />;
