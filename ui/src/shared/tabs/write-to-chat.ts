import { afterFocusReturn } from '../../kit/focus-return.js';
import { addContextChip } from '../../stores/chat/context-chips.js';
import type { ContextChip } from '../../stores/chat/records.js';
import { useWorkbench } from '../../stores/workbench.js';
import { focusFirstField } from './active-layer.js';

/** Adds something from another screen to the next message of the chat on Home, and moves the user there. */
export function writeToChat(picked: Omit<ContextChip, 'id'>): void {
  addContextChip(picked);
  useWorkbench.getState().openTab({ kind: 'home' });
  // Home does not take the focus by itself from a tab that stays in sight beside it.
  afterFocusReturn(focusFirstField);
}
