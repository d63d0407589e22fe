import { useEffect } from 'react';
import { toast } from '../kit/toaster.js';
import { localPreviewUrl } from '../shared/tabs/preview-address.js';
import { useWorkbench } from '../stores/workbench.js';

/** Opens a preview when an agent wants to see a page of the dev server. It works there just as well in the background. */
export function useAgentPreviewOpen(): void {
  useEffect(
    () =>
      window.qv?.browserAgent.onOpen(({ url, requestId }) => {
        const address = localPreviewUrl(String(url || ''));
        if (!address) return; // the agent's tool gives up by itself
        const { project, openTab, activateTab } = useWorkbench.getState();
        const params = {
          mode: 'web',
          url: address,
          projectKey: project?.uniqId,
          source: project?.source,
          ...(typeof requestId === 'string' && { agentRequest: requestId }),
        };
        const id = openTab({ kind: 'preview', title: 'Agent preview', params }, { inBackground: true });
        toast.info('An agent opened a preview.', { action: { label: 'Show', onClick: () => activateTab(id) } });
      }),
    [],
  );
}
