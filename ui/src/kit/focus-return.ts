/**
 * A list that closes hands the focus back in a timer, and a busy page takes the user's next click first. The focus then has to
 * stay where that click put it. A dialog takes the focus itself when the focused element disappears, which does not count.
 */
export const hasFocusMovedOn = (): boolean =>
  document.activeElement?.matches('body, [role="dialog"], [role="alertdialog"]') === false;

/** For `onCloseAutoFocus`. */
export function keepMovedFocus(event: Event): void {
  if (hasFocusMovedOn()) event.preventDefault();
}
