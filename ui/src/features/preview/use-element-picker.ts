/*
 * Holds the state of picking an element in the preview. `start` runs a script in the page and
 * waits for the user's choice, and `cancel` ends that script from outside. Both call `begin`, so
 * an earlier run that finishes late changes neither `picked` nor `picking`.
 */
import { useEffect, useEffectEvent, useState, type RefObject } from 'react';
import type { ViewElement } from '#contract/view.js';
import { useNewest } from '../../api/answer.js';
import { toast } from '../../kit/toaster.js';
import { CANCEL_PICK_SCRIPT, PICK_ELEMENT_SCRIPT, sanitizePickedElement, type PickedElement } from './picked-element.js';

export function useElementPicker(view: RefObject<ViewElement | null>) {
  const [picking, setPicking] = useState(false);
  const [picked, setPicked] = useState<PickedElement | null>(null);
  const { begin } = useNewest();

  async function start(): Promise<void> {
    const isNewest = begin();
    setPicked(null);
    setPicking(true);
    try {
      // The answer comes from the page, so it is checked and cut before it becomes state.
      const element = sanitizePickedElement(await view.current?.run(PICK_ELEMENT_SCRIPT));
      if (isNewest()) setPicked(element);
    } catch {
      if (isNewest()) toast.error('Could not pick an element on this page.');
    }
    if (isNewest()) setPicking(false);
  }

  function cancel(): void {
    if (!picking) return;
    // Outdates the waiting run first, so its null result or error is ignored when the script ends.
    begin();
    setPicking(false);
    view.current?.run(CANCEL_PICK_SCRIPT).catch(() => {});
  }

  const cancelOnEscape = useEffectEvent((event: KeyboardEvent) => event.key === 'Escape' && cancel());
  useEffect(() => {
    if (!picking) return;
    const listener = (event: KeyboardEvent) => cancelOnEscape(event);
    // Listens in the capture phase, so a handler further down that stops the event cannot hide
    // Escape.
    addEventListener('keydown', listener, true);
    return () => removeEventListener('keydown', listener, true);
  }, [picking]);

  /** Keeps an element that was picked meanwhile. */
  const dismiss = (element: PickedElement) => setPicked(now => (now === element ? null : now));

  return { picking, picked, start: () => void start(), cancel, dismiss };
}
