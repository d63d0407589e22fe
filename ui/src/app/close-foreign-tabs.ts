import { readStored, writeStored } from '../stores/local-storage.js';
import { HOME_TAB_ID } from '../stores/tabs.js';
import { useWorkbench } from '../stores/workbench.js';

const SERVER_KEY = 'qv.workbench.server';

/** After a change of server the restored tabs would show, and their agents would change, whatever has the same ids there. */
export async function closeForeignTabs(): Promise<void> {
  if (!window.qv) return;
  const { serverOrigin } = await window.qv.info();
  const before = readStored(SERVER_KEY);
  if (before === serverOrigin) return;
  const { tabs, closeTab } = useWorkbench.getState();
  if (before !== null) for (const { id } of tabs) if (id !== HOME_TAB_ID) closeTab(id);
  writeStored(SERVER_KEY, serverOrigin);
}
