import { useWorkbench } from '../../stores/workbench.js';

/** Something that the user has asked for and that takes a while. */
export interface Asked {
  /** The user has turned to something else. What came to the front now would take what they are typing. */
  isAway: () => boolean;
}

/** Call it at once when the user asks, before anything is waited for. */
export function userAsks(): Asked {
  const { activeTabId } = useWorkbench.getState();
  let hasTyped = false;
  const noteKey = () => {
    hasTyped = true;
  };
  addEventListener('keydown', noteKey, { capture: true, once: true });
  return { isAway: () => hasTyped || useWorkbench.getState().activeTabId !== activeTabId };
}
