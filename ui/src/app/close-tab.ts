import type { MouseEvent } from 'react';
import type { ViewElement } from '#contract/view.js';
import { HOME_TAB_ID } from '../stores/tabs.js';
import { isTerminalRunning } from '../stores/terminal-sessions.js';
import { useWorkbench } from '../stores/workbench.js';

/** A page of the server may hold something that is not saved. */
export async function closeTab(id: string): Promise<void> {
  const page = document.querySelector<ViewElement>(`[data-tab="${CSS.escape(id)}"] qv-view`);
  if (!page || (await page.mayClose())) useWorkbench.getState().closeTab(id);
}

/** A click that comes sooner after the last one was aimed at the tab before. `event.detail` cannot tell, as it counts to three only. */
const FAST_CLICK_MS = 500;
let lastClosing = 0;

/** The second of two fast clicks hits the next tab, where an agent may be at work. It closes no tab whose program runs. */
export function closeByClick(id: string, timeStamp: number): void {
  const isMeant = timeStamp - lastClosing > FAST_CLICK_MS;
  lastClosing = timeStamp;
  if (isMeant || !isTerminalRunning(id)) void closeTab(id);
}

/** For the mouse button that goes down on a tab's entry, in the strip or in the sidebar. The middle one closes the tab. */
export function pressTab(event: MouseEvent, id: string): void {
  event.preventDefault(); // the keyboard belongs to what the tab shows; and the middle button would scroll the page
  if (event.button === 1 && id !== HOME_TAB_ID) closeByClick(id, event.timeStamp);
}

/** As the middle button comes up, it would paste the selected text where the keyboard is, as in a terminal. */
export function keepFromPasting(event: MouseEvent): void {
  if (event.button === 1) event.preventDefault();
}
