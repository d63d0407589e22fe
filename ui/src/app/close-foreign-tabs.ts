import { readStored, writeStored } from '../stores/stored-values.js';
import { showsDesktopRecord } from '../stores/tabs.js';
import { useWorkbench } from '../stores/workbench.js';

const SERVER_KEY = 'qv.workbench.server';

/** After a change of the server, restored tabs would show other records with the same ids, and their agents would change them. */
export async function closeForeignTabs(): Promise<void> {
  if (!window.qv) return;
  const { serverOrigin } = await window.qv.info();
  const before = readStored(SERVER_KEY);
  if (before === serverOrigin) return;
  const { tabs, closeTab } = useWorkbench.getState();
  if (before !== null) for (const tab of tabs.filter(showsDesktopRecord)) closeTab(tab.id);
  writeStored(SERVER_KEY, serverOrigin);
}
