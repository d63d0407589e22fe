import type { FunctionComponent } from 'react';
import { ComingView } from '../../shared/tabs/ComingView.js';

export interface TerminalViewProps {
  tabId: string;
  toolId: string;
  cwd?: string | undefined;
  prompt?: string | undefined;
  session?: string | undefined;
  projectKey?: string | undefined;
  taskId?: number | undefined;
  taskUniqId?: string | undefined;
  model?: string | undefined;
  account?: string | undefined;
  spinoffRef?: string | undefined;
  /** The agent may use its tools without asking. */
  autoApprove: boolean;
  active: boolean;
}

export const TerminalView: FunctionComponent<TerminalViewProps> = () => <ComingView kind="terminal" what="This terminal" />;
