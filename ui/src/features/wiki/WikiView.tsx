import type { FunctionComponent } from 'react';
import type { Source } from '../../api/source.js';
import { ComingView } from '../../shared/tabs/ComingView.js';

export interface WikiViewProps {
  node: string | undefined;
  nodeSource: Source | undefined;
  /** Changes with every request to show the node. */
  at: number | undefined;
}

export const WikiView: FunctionComponent<WikiViewProps> = () => <ComingView kind="wiki" what="The wiki" />;
