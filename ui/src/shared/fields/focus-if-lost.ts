/**
 * As the `ref` of what takes the place of a control: the keyboard goes on there, unless the user has moved on. An `autoFocus`
 * would take it from what they type in by now.
 */
export const focusIfLost = (element: HTMLElement | null): void => {
  if (document.activeElement === document.body) element?.focus();
};
