import { useWorkbench } from '../../stores/workbench.js';

/** Something that the user has asked for and that takes a while. */
export interface Asked {
  /** The user has turned to something else. What came to the front now would take what they are typing. */
  isAway: () => boolean;
}

/** A modifier alone may only lead to another window, and a held Enter is the one with which the user has asked. */
const isTyping = ({ key, repeat }: KeyboardEvent) => !repeat && (key.length === 1 || key === 'Enter');

/** Call it at once when the user asks, before anything is waited for. */
export function userAsks(): Asked {
  const { activeTabId } = useWorkbench.getState();
  let hasTyped = false;
  function noteKey(event: KeyboardEvent): void {
    if (!isTyping(event)) return;
    hasTyped = true;
    window.removeEventListener('keydown', noteKey, true);
  }
  window.addEventListener('keydown', noteKey, true);
  // A menu or the list of a select field would stay over the new tab.
  const isInMenu = () => document.activeElement?.closest('[role=menu], [role=listbox]') != null;
  return { isAway: () => hasTyped || isInMenu() || useWorkbench.getState().activeTabId !== activeTabId };
}
