import type { FunctionComponent } from 'react';
import type { Source } from '../../api/source.js';
import { ComingView } from '../../shared/tabs/ComingView.js';

export interface WikiPageViewProps {
  tabId: string;
  docId: number;
  source: Source;
}

export const WikiPageView: FunctionComponent<WikiPageViewProps> = () => <ComingView kind="wiki-page" what="This wiki page" />;
