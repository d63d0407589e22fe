// Who has the keyboard when something is picked for the details pane, and when it closes there.
import { useEffect, useRef, type RefObject } from 'react';
import { afterFocusReturn, focusIfLost, isLayerFocused, isTextField } from '../kit/focus-return.js';
import { activeTabLayer } from '../shared/tabs/active-layer.js';
import { isResumeShown, useWorkbench } from '../stores/workbench.js';

type Details = RefObject<HTMLElement | null>;

/** A task that was picked by keyboard moves the focus into the details pane, and closing it moves the focus back. */
function useTaskByKey(details: Details): void {
  const task = useWorkbench(state => state.quickTask); // a new object each time, also when the same task is picked again
  const pickedAt = useRef<HTMLElement>(null);
  useEffect(() => {
    const at = document.activeElement as HTMLElement;
    const lost = at === document.body; // the focus was in the previous task's details, which are gone
    if (!lost) pickedAt.current = task && at.matches('button:focus-visible') ? at : null;
    if (pickedAt.current) (task ? details : pickedAt).current?.focus();
  }, [task, details]);
}

/**
 * An agent's session gets the keyboard when the user chooses it, and only then. It also comes back with each tab that it is shown
 * beside, and what the user types there must not reach the agent.
 */
function useChosenSession(details: Details): void {
  const session = useWorkbench(state => state.resumeTarget); // a new object for each choice
  const chosenAt = useRef<HTMLElement>(null);
  useEffect(() => {
    if (!session) return;
    const stop = afterFocusReturn(() => {
      const at = document.activeElement as HTMLElement;
      if (!isResumeShown(useWorkbench.getState()) || isLayerFocused() || isTextField(at)) return;
      chosenAt.current = at;
      // The terminal, or the field that holds what is typed while that loads.
      (details.current?.querySelector('textarea') ?? details.current)?.focus();
    });
    return () => {
      stop();
      focusIfLost(chosenAt.current);
      focusIfLost(activeTabLayer()); // the control may have gone
    };
  }, [session, details]);
}

export function useDetailsFocus(details: Details): void {
  useTaskByKey(details);
  useChosenSession(details);
}
