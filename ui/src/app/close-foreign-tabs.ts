import { recordOf } from '#contract/values.js';
import { readStored, writeStored } from '../stores/stored-values.js';
import type { Tab } from '../stores/tabs.js';
import { useWorkbench } from '../stores/workbench.js';

const SERVER_KEY = 'qv.workbench.server';

/** Whether a tab shows or changes a record of the desktop server. Shells, dev servers and v4 do not depend on that server. */
function showsServerRecord({ params }: Tab): boolean {
  const { source, taskSource, taskId, docId, node, path, filePath } = recordOf(params);
  return source !== 'v4' && taskSource !== 'v4' && [taskId, docId, node, path, filePath].some(name => name !== undefined);
}

/** After a change of the server, restored tabs would show other records with the same ids, and their agents would change them. */
export async function closeForeignTabs(): Promise<void> {
  if (!window.qv) return;
  const { serverOrigin } = await window.qv.info();
  const before = readStored(SERVER_KEY);
  if (before === serverOrigin) return;
  const { tabs, closeTab } = useWorkbench.getState();
  if (before !== null) for (const tab of tabs.filter(showsServerRecord)) closeTab(tab.id);
  writeStored(SERVER_KEY, serverOrigin);
}
