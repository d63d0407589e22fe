/**
 * A `ref` for an element that replaces the focused control: it takes the focus unless the user has moved on. `autoFocus`
 * would take it from wherever they are typing by now.
 */
export const focusIfLost = (element: HTMLElement | null): void => {
  if (document.activeElement === document.body) element?.focus();
};
