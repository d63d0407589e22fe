import { activeTabLayer, focusFirstField } from '../shared/tabs/active-layer.js';
import { useWorkbench } from '../stores/workbench.js';

/** Moves the keyboard focus to the tab, even from one that stays visible beside it. Otherwise an agent there could get the next text. */
export function chooseTab(id: string): void {
  const { activeTabId, activateTab } = useWorkbench.getState();
  const isInFront = id === activeTabId;
  if (!isInFront) (document.activeElement as HTMLElement | null)?.blur();
  activateTab(id);
  if (!isInFront || activeTabLayer()?.contains(document.activeElement)) return;
  activeTabLayer()?.focus();
  focusFirstField();
}
