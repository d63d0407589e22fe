import type { MouseEvent } from 'react';
import type { ViewElement } from '#contract/view.js';
import { HOME_TAB_ID } from '../stores/tabs.js';
import { isTerminalRunning } from '../stores/terminal-sessions.js';
import { useWorkbench } from '../stores/workbench.js';

/** Asks first if a page of the server has unsaved text. */
export async function closeTab(id: string): Promise<void> {
  const page = document.querySelector<ViewElement>(`[data-tab="${CSS.escape(id)}"] qv-view`);
  if (!page || (await page.mayClose())) useWorkbench.getState().closeTab(id);
}

/** A click that follows this soon was aimed at the tab before. `event.detail` cannot tell, since it counts only to three. */
const FAST_CLICK_MS = 500;
let lastClosing = 0;

/** The second of two fast clicks hits the next tab, where an agent may be working. So it does not close a tab with a running program. */
export function closeByClick(id: string, timeStamp: number): void {
  const isMeant = timeStamp - lastClosing > FAST_CLICK_MS;
  lastClosing = timeStamp;
  if (isMeant || !isTerminalRunning(id)) void closeTab(id);
}

/** Handles a mouse button that is pressed on a tab's entry, in the strip or the sidebar. The middle button closes the tab. */
export function pressTab(event: MouseEvent, id: string): void {
  event.preventDefault(); // the tab's content gets the focus, and the middle button must not scroll the page
  if (event.button === 1 && id !== HOME_TAB_ID) closeByClick(id, event.timeStamp);
}

/**
 * When the middle button is released, it would paste the selected text into the focused field, such as a terminal. React also
 * reports clicks in a dialog or menu that was opened from here. Its own fields still accept the text.
 */
export function keepFromPasting(event: MouseEvent): void {
  if (event.button === 1 && event.currentTarget.contains(event.target as Node)) event.preventDefault();
}
