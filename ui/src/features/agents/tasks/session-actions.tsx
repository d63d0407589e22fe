/*
 * Builds the list of actions offered for one session of the board. Each action is added only if
 * its condition holds, in a fixed order, so the list may be empty. Every `run` already holds what
 * it acts on, so a caller needs only to show the label and icon and call it.
 */
import { Copy, Link2, PanelRight, SquareArrowOutUpRight } from 'lucide-react';
import type { WorkspaceSession } from '#contract/agents.js';
import { SOURCE_DESKTOP } from '#contract/data.js';
import type { BoardSession } from '../../../api/agent-board-records.js';
import { resumeSession } from '../../../shared/agents/agent-sessions.js';
import { copyToClipboard } from '../../../shared/markup/copy.js';
import { openTaskTab } from '../../../shared/tabs/open-task.js';
import type { BoardItem } from './board-items.js';
import type { ReactNode } from 'react';

export interface SessionAction {
  label: string;
  icon: ReactNode;
  run: () => void;
}

/** The actions for a session. `resumable` is set if it can be continued on this machine. */
export function sessionActions(
  { task, session, canLink }: BoardItem,
  resumable: WorkspaceSession | undefined,
  onLink: (session: BoardSession) => void,
): SessionAction[] {
  // A constant of its own stays narrowed to a string inside the callback below, which
  // `session.branch` would not.
  const { branch } = session;
  const actions: SessionAction[] = [];
  if (task) actions.push({ label: 'Open task', icon: <SquareArrowOutUpRight />, run: () => openTaskTab(task, SOURCE_DESKTOP) });
  if (resumable) actions.push({ label: 'Open in side pane', icon: <PanelRight />, run: () => resumeSession(resumable) });
  if (canLink) actions.push({ label: 'Link to task', icon: <Link2 />, run: () => onLink(session) });
  if (branch) actions.push({ label: 'Copy branch', icon: <Copy />, run: () => void copyToClipboard(branch, 'Branch') });
  return actions;
}
