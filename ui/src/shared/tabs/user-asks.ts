import { useWorkbench } from '../../stores/workbench.js';

/** Something that the user has asked for and that takes a while. */
export interface Asked {
  /** Whether the user has turned to something else. A tab that came to the front now would get what they are typing. */
  isAway: () => boolean;
}

/**
 * A modifier alone may only switch to another window, and a held Enter is the one with which the user has asked. "Process" is any
 * key that an input method takes.
 */
const isTyping = ({ key, repeat }: KeyboardEvent) => !repeat && (key.length === 1 || ['Enter', 'Process'].includes(key));

/** Call it as soon as the user asks, before any wait. */
export function userAsks(): Asked {
  const { activeTabId } = useWorkbench.getState();
  let hasTyped = false;
  function noteKey(event: KeyboardEvent): void {
    if (!isTyping(event)) return;
    hasTyped = true;
    window.removeEventListener('keydown', noteKey, true);
  }
  window.addEventListener('keydown', noteKey, true);
  // A menu or an open select would cover the new tab.
  const isInMenu = () => document.activeElement?.closest('[role=menu], [role=listbox]') != null;
  return { isAway: () => hasTyped || isInMenu() || useWorkbench.getState().activeTabId !== activeTabId };
}
