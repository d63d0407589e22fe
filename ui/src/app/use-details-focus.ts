// Moves the keyboard focus when something is chosen for the details pane, and when it closes there.
import { useEffect, useRef, type RefObject } from 'react';
import { afterFocusReturn, focusIfLost, isLayerFocused, isTextField } from '../kit/focus-return.js';
import { activeTabLayer } from '../shared/tabs/active-layer.js';
import { isResumeShown, useWorkbench } from '../stores/workbench.js';

type Details = RefObject<HTMLElement | null>;

/** If a task was chosen with the keyboard, the focus moves to the details pane, and back when the task is closed. */
function useTaskByKey(details: Details): void {
  const task = useWorkbench(state => state.quickTask); // a new object each time, even for the same task
  const pickedAt = useRef<HTMLElement>(null);
  useEffect(() => {
    const at = document.activeElement as HTMLElement;
    const lost = at === document.body; // the focus was in the details of the previous task
    if (!lost) pickedAt.current = task && at.matches('button:focus-visible') ? at : null;
    if (pickedAt.current) (task ? details : pickedAt).current?.focus();
  }, [task, details]);
}

/**
 * An agent's session gets the focus only when the user chooses it. The session is shown again with each of its tabs, and then the
 * agent must not get what the user types.
 */
function useChosenSession(details: Details): void {
  const session = useWorkbench(state => state.resumeTarget); // a new object each time
  const chosenAt = useRef<HTMLElement>(null);
  useEffect(() => {
    if (!session) return;
    const stop = afterFocusReturn(() => {
      const at = document.activeElement as HTMLElement;
      if (!isResumeShown(useWorkbench.getState()) || isLayerFocused() || isTextField(at)) return;
      chosenAt.current = at;
      // The terminal, or the field for typed text while the terminal is loading.
      (details.current?.querySelector('textarea') ?? details.current)?.focus();
    });
    return () => {
      stop();
      focusIfLost(chosenAt.current);
      focusIfLost(activeTabLayer()); // the control may no longer exist
    };
  }, [session, details]);
}

export function useDetailsFocus(details: Details): void {
  useTaskByKey(details);
  useChosenSession(details);
}
