// Finds and runs the command for a key press.
import { useWorkbench } from '../../stores/workbench.js';
import { IS_MAC } from './platform-keys.js';
import { eventMatches, isPlain, parseBinding, type KeyPress, type ParsedBinding } from './binding.js';
import { SHORTCUTS, type ShortcutCommand, type ShortcutId } from './commands.js';
import { bindingOf, isCustomBinding, singleKeyShortcutsOn } from './user-bindings.js';

const TERMINAL = '.xterm';
/**
 * In these elements, a plain key types text or picks from a list. A text box counts even while it is being saved and cannot be
 * edited, as the user may go on typing.
 */
const TYPING_TARGETS = [
  'input, textarea, select, [contenteditable=""], [contenteditable="true"]',
  TERMINAL,
  ...['menu', 'listbox', 'combobox', 'dialog', 'textbox'].map(role => `[role="${role}"]`),
  'qv-menu',
].join(',');

/** Menus and selects of the kit, and the window's own menu. They keep the focus until they close. */
const OPEN_MENU = '[role="menu"], qv-menu, [data-radix-select-viewport]';

const inside = ({ target }: Event, selector: string) => target instanceof Element && target.closest(selector) !== null;

/** A popover also has the role of a dialog, but the page behind it can be used. */
const isPopover = (element: Element) => element.closest('[data-radix-popper-content-wrapper]') !== null;
const isDialogOpen = () => ![...document.querySelectorAll('[role="dialog"], [role="alertdialog"]')].every(isPopover);

/** The key is for the focused element, or for an open dialog. */
export const isTyped = (event: Event): boolean => isDialogOpen() || inside(event, TYPING_TARGETS);

const handlers = new Map<ShortcutId, () => void>();

/** A command has only one handler, the newest. The returned function removes this one, unless a newer one has replaced it. */
export function onShortcut(id: ShortcutId, handler: () => void): () => void {
  handlers.set(id, handler);
  return () => {
    if (handlers.get(id) === handler) handlers.delete(id);
  };
}

/** Returns false when the command has no handler now. */
export function runShortcut(id: ShortcutId): boolean {
  const handler = handlers.get(id);
  handler?.();
  return handler !== undefined;
}

/** Whether the Agent Board is in sight, as the active tab or beside it. Its own search uses the same keys as the palette. */
export function agentBoardShown(): boolean {
  const { tabs, activeTabId, splitTabId } = useWorkbench.getState();
  return tabs.some(({ id, kind }) => kind === 'agents' && (id === activeTabId || id === splitTabId));
}

export function contextAllows(
  { when }: Pick<ShortcutCommand, 'when'>,
  binding: ParsedBinding,
  event: Event,
  boardShown: boolean,
): boolean {
  switch (when) {
    case 'always':
      return true;
    case 'idle':
      return !isPlain(binding) || !isTyped(event);
    case 'terminal':
      return inside(event, TERMINAL);
    case 'outsideAgentBoard': // the programs in a terminal need these Ctrl keys
      return !boardShown && (IS_MAC || !binding.mod || !inside(event, TERMINAL));
    case 'agentBoard':
      return boardShown;
  }
}

/**
 * Runs the first command that matches the key press, and returns whether there was one. While a dialog is open none runs, as it
 * could close the tab that the dialog is about.
 */
export function dispatchShortcut(event: KeyboardEvent, boardShown: boolean): boolean {
  if (event.defaultPrevented || event.repeat || isDialogOpen()) return false;
  const command = SHORTCUTS.find(({ id, when, singleKeySwitch }) => {
    const binding = handlers.has(id) && parseBinding(bindingOf(id) ?? '');
    return (
      binding &&
      eventMatches(binding, event) &&
      // The Agent Board's search uses the palette's default keys. The palette's own keys, if the user has chosen any, work there
      // too.
      contextAllows({ when }, binding, event, boardShown && !isCustomBinding(id)) &&
      (!singleKeySwitch || !isPlain(binding) || singleKeyShortcutsOn())
    );
  });
  if (!command) return false;
  event.preventDefault();
  // As a repeat, this Escape is not taken for the first half of a double press, whose second half would close the palette.
  const escape = { key: 'Escape', bubbles: true, repeat: true };
  if (inside(event, OPEN_MENU)) event.target!.dispatchEvent(new KeyboardEvent('keydown', escape));
  return runShortcut(command.id);
}

/** For screens that handle their keys themselves. They decide where the command works. */
export function matchesBinding(id: ShortcutId, event: KeyPress): boolean {
  const binding = parseBinding(bindingOf(id) ?? '');
  return binding !== null && eventMatches(binding, event);
}
