// The actions of the buttons on a workspace's card.
import { DEFAULT_SHELL_ID } from '#contract/terminal.js';
import { linkSession } from '../../../api/agent-board.js';
import type { WorkItem } from '../../../api/agent-board-records.js';
import { sentenceOf } from '../../../api/sentence.js';
import { toast } from '../../../kit/toaster.js';
import { useWorkbench } from '../../../stores/workbench.js';
import { workspaceTitle, type Workspace } from './group-workspaces.js';
import { useArrangement } from './use-arrangement.js';

export function openTerminal(workspace: Workspace): void {
  const params = { toolId: DEFAULT_SHELL_ID, cwd: workspace.root };
  useWorkbench.getState().openTab({ kind: 'terminal', title: workspaceTitle(workspace), params });
}

export function openInOrca({ root }: Workspace): void {
  window.qv.launchExternal('orca', root).catch((e: unknown) => toast.error(sentenceOf(e)));
}

/** Tells the user how many sessions were linked: the server accepts only those that it has received, and no subagents. */
function tellLinked(key: string, linked: number, sessions: number): void {
  if (sessions === 0) {
    toast.warning(`Linked to ${key} on this computer only: this workspace has only subagents, which follow their main session.`);
  } else if (linked === sessions) {
    toast.success(`Linked to ${key}`);
  } else {
    toast.warning(
      `Linked ${linked} of ${sessions} sessions to ${key}. The rest are not synced to the server yet and will show the link on this computer only.`,
    );
  }
}

/** The link is stored on this computer, even if the server does not accept it. */
export async function linkWorkspace({ key, topLevel }: Workspace, item: WorkItem): Promise<void> {
  const outcomes = await Promise.allSettled(topLevel.map(({ uuid }) => linkSession(uuid, item.uniq_id)));
  useArrangement.setState(({ links }) => ({ links: { ...links, [key]: item.uniq_id } }));
  tellLinked(item.key, outcomes.filter(({ status }) => status === 'fulfilled').length, outcomes.length);
}
