import { sentenceOf } from '../api/sentence.js';
import { loadTools } from '../api/tools.js';
import { toast } from '../kit/toaster.js';
import { useWorkbench } from '../stores/workbench.js';

/** Where the terminal of the active tab was opened. */
export function activeTerminalFolder(): string | undefined {
  const { tabs, activeTabId } = useWorkbench.getState();
  const active = tabs.find(tab => tab.id === activeTabId);
  return (active?.kind === 'terminal' && active.params?.cwd) || undefined;
}

/** A terminal with the first shell of this machine; without a folder it starts in the user's own. Nothing without a shell. */
export async function openShell(cwd?: string): Promise<void> {
  const tools = await loadTools().catch((e: unknown) => void toast.error(sentenceOf(e)));
  const shell = tools?.shells.find(({ installed }) => installed);
  if (!shell) return;
  useWorkbench.getState().openTab({ kind: 'terminal', title: shell.name, params: { toolId: shell.id, ...(cwd && { cwd }) } });
}
