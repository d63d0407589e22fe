import type { FunctionComponent } from 'react';
import { ComingView } from '../../shared/tabs/ComingView.js';
import type { Tab } from '../../stores/tabs.js';

export interface PreviewTabProps {
  tab: Tab;
}

export const PreviewTab: FunctionComponent<PreviewTabProps> = () => <ComingView kind="preview" what="This preview" />;
