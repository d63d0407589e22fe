import { useEffect } from 'react';
import { toast } from '../kit/toaster.js';
import { localPreviewUrl } from '../shared/tabs/preview-address.js';
import { useWorkbench } from '../stores/workbench.js';

/** For this long after a key press, the user may still be typing. */
const TYPING_MS = 5000;

/**
 * Whether the user may be writing there. This page does not get the keys of an embedded page, many fields save their text when
 * they lose the focus, and a user may pause in the middle of a text.
 */
function isInText(at: Element | null): boolean {
  if (at instanceof HTMLTextAreaElement) return at.value !== '' && !at.closest('.xterm');
  return at?.matches('qv-view, input, [contenteditable]') === true;
}

/** Opens a preview when an agent wants to see a page of the dev server; in the background if the user may be typing. */
export function useAgentPreviewOpen(): void {
  useEffect(() => {
    let pressedAt = -Infinity;
    const noteKey = () => (pressedAt = performance.now());
    window.addEventListener('keydown', noteKey, true);
    const mayType = () => performance.now() - pressedAt < TYPING_MS || isInText(document.activeElement);
    const stop = window.qv?.browserAgent.onOpen(({ url, requestId, leftBehind }) => {
      const address = localPreviewUrl(String(url || ''));
      if (!address) return; // the agent's tool gives up by itself
      const { activeTabId, splitTabId, project, openTab, activateTab, updateTabParams } = useWorkbench.getState();
      // If an old preview is in sight, the user may be reading it, or typing an address there.
      const left = leftBehind.find(id => id !== activeTabId && id !== splitTabId);
      const params = {
        mode: 'web',
        url: address,
        projectKey: project?.uniqId,
        source: project?.source,
        ...(typeof requestId === 'string' && { agentRequest: requestId }),
      };
      const inBackground = mayType();
      const id = openTab({ kind: 'preview', title: 'Agent preview', params, ...(left && { id: left }) }, { inBackground });
      if (left) updateTabParams(id, params);
      if (inBackground) toast.info('An agent opened a preview.', { action: { label: 'Show', onClick: () => activateTab(id) } });
    });
    return () => {
      window.removeEventListener('keydown', noteKey, true);
      stop?.();
    };
  }, []);
}
