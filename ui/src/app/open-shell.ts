import { sentenceOf } from '../api/sentence.js';
import { knownTools, loadTools } from '../api/tools.js';
import { toast } from '../kit/toaster.js';
import { useWorkbench } from '../stores/workbench.js';

/** The folder of the active tab's terminal. */
export function activeTerminalFolder(): string | undefined {
  const { tabs, activeTabId } = useWorkbench.getState();
  const active = tabs.find(tab => tab.id === activeTabId);
  return (active?.kind === 'terminal' && active.params?.cwd) || undefined;
}

/** Opens a terminal with the first shell on this machine; without a folder, in the home folder. Does nothing if there is no shell. */
export async function openShell(cwd?: string): Promise<void> {
  // A new search may take seconds, and what the user types meanwhile would go to the program in front.
  const tools = knownTools() ?? (await loadTools().catch((e: unknown) => void toast.error(sentenceOf(e))));
  const shell = tools?.shells.find(({ installed }) => installed);
  if (!shell) return;
  useWorkbench.getState().openTab({ kind: 'terminal', title: shell.name, params: { toolId: shell.id, ...(cwd && { cwd }) } });
}
