// Where the keyboard goes when the control that had it disappears.
import type { MouseEvent } from 'react';
import { flushSync } from 'react-dom';
import { isLayerFocused } from '../kit/focus-return.js';
import { useWorkbench } from '../stores/workbench.js';

/** Whether the user is in a dialog or a list, which may go with the tab in sight, or in the middle of a text. */
export function isUserBusy(): boolean {
  const at = document.activeElement as HTMLTextAreaElement | null;
  const isWriting = at?.isContentEditable || (Boolean(at?.selectionStart) && !at?.closest('.terminal-box'));
  return isWriting || isLayerFocused();
}

export const activeTabLayer = () => document.querySelector<HTMLElement>('[data-tab-layer="main"]:not([data-unseen])');

/** "Hide sidebar" and "Show sidebar" replace each other, so each hands the focus to the other. */
export function toggleSidebar({ detail: clicks }: MouseEvent): void {
  flushSync(useWorkbench.getState().toggleLeft);
  document.querySelector<HTMLElement>('[data-sidebar-toggle]')?.focus({ focusVisible: clicks === 0 });
}
