// Where the focus goes when the control that had it has gone. It always comes late: a list that closes returns it in a timer, a
// field once it is saved. By then the user may have clicked elsewhere, and taking the focus back would close what that click opened.

/** A dialog takes the focus itself when the focused element in it disappears, which is no move of the user's. A popover does not. */
export function hasFocusMovedOn(): boolean {
  const at = document.activeElement;
  const isInPopover = at?.closest('[data-radix-popper-content-wrapper]') != null;
  return isInPopover || at?.matches('body, [role="dialog"], [role="alertdialog"]') === false;
}

/** Whether the user is in a menu, a list, a popover or a dialog, which a move of the focus would close. */
export const isLayerFocused = (): boolean =>
  document.activeElement?.closest('[role="menu"], [role="listbox"], [role="dialog"], [role="alertdialog"]') != null;

/** Also a `ref` for an element that replaces the focused control. `autoFocus` would take the focus from the user. */
export function focusIfLost(element: HTMLElement | null | undefined, options?: FocusOptions): void {
  if (!hasFocusMovedOn()) element?.focus(options);
}

/** For `onCloseAutoFocus`. */
export function keepMovedFocus(event: Event): void {
  if (hasFocusMovedOn()) event.preventDefault();
}
