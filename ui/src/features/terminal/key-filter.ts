// Which keys a pane keeps for itself. All others belong to the program in the terminal.
import { eventKey } from '../../shared/shortcuts/binding.js';
import { matchesBinding } from '../../shared/shortcuts/dispatch.js';
import { IS_MAC } from '../../shared/shortcuts/platform-keys.js';

/** The first one that matches applies. */
const TERMINAL_COMMANDS = [
  ['terminal.splitRight', 'splitRight'],
  ['terminal.splitDown', 'splitDown'],
  ['terminal.closePane', 'close'],
  ['terminal.closeTab', 'closeTab'],
  ['terminal.focusLeft', 'focusLeft'],
  ['terminal.focusRight', 'focusRight'],
  ['terminal.focusUp', 'focusUp'],
  ['terminal.focusDown', 'focusDown'],
] as const;

export type PaneCommand = (typeof TERMINAL_COMMANDS)[number][1];

export interface KeyActions {
  canClose: boolean;
  onFind: () => void;
  onCopy: () => void;
  onCommand: (command: PaneCommand) => void;
  onLeave: (backwards: boolean) => void;
}

const isModShift = (event: KeyboardEvent, letter: string) =>
  (IS_MAC ? event.metaKey : event.ctrlKey) && event.shiftKey && !event.altKey && eventKey(event) === letter;

function actionOf(event: KeyboardEvent, { canClose, onFind, onCopy, onCommand, onLeave }: KeyActions): (() => void) | undefined {
  if (matchesBinding('terminal.find', event)) return onFind;
  const command = TERMINAL_COMMANDS.find(([id]) => matchesBinding(id, event))?.[1];
  if (command && (command !== 'close' || canClose)) return () => onCommand(command);
  if (isModShift(event, 'c')) return onCopy;
  // Tab belongs to the program, so the user needs another key to leave.
  if (event.ctrlKey && !event.altKey && event.key === 'F6') return () => onLeave(event.shiftKey);
  // The window's menu would reload the page, and that ends every terminal.
  return isModShift(event, 'r') ? () => {} : undefined;
}

/** Returns whether the terminal gets the key. */
export function filterKey(event: KeyboardEvent, actions: KeyActions): boolean {
  if (event.type !== 'keydown') return true;
  const action = actionOf(event, actions);
  if (!action) return !(IS_MAC && matchesBinding('palette.open', event));
  event.preventDefault();
  if (!event.repeat) action();
  return false;
}
