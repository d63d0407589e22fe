// Keeps the keyboard focus when its control disappears.
import type { MouseEvent } from 'react';
import { flushSync } from 'react-dom';
import { useWorkbench } from '../stores/workbench.js';

/** "Hide sidebar" and "Show sidebar" replace each other, so each passes the focus to the other. */
export function toggleSidebar({ detail: clicks }: MouseEvent): void {
  flushSync(useWorkbench.getState().toggleLeft);
  document.querySelector<HTMLElement>('[data-sidebar-toggle]')?.focus({ focusVisible: clicks === 0 });
}
