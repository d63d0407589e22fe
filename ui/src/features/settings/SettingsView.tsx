import type { FunctionComponent } from 'react';
import { ComingView } from '../../shared/tabs/ComingView.js';

export interface SettingsViewProps {
  section: string | undefined;
  onSection: (section: string) => void;
}

export const SettingsView: FunctionComponent<SettingsViewProps> = () => <ComingView kind="settings" what="Your settings" />;
