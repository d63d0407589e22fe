import { activeTabLayer, focusFirstField } from '../shared/tabs/active-layer.js';
import { useWorkbench } from '../stores/workbench.js';

/** The keyboard goes to the tab, also from one that stays in sight beside it: what is typed next could reach an agent there. */
export function chooseTab(id: string): void {
  const { activeTabId, activateTab } = useWorkbench.getState();
  const isInFront = id === activeTabId;
  if (!isInFront) (document.activeElement as HTMLElement | null)?.blur();
  activateTab(id);
  if (!isInFront || activeTabLayer()?.contains(document.activeElement)) return;
  activeTabLayer()?.focus();
  focusFirstField();
}
