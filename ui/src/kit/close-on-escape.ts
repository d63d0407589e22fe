import type { KeyboardEvent } from 'react';

/** For a form that is part of the page: Escape does the same as its Cancel button. An open list in the form gets the key first. */
export const closeOnEscape = (close: () => void) => (event: KeyboardEvent) => {
  if (event.key !== 'Escape' || event.defaultPrevented || event.nativeEvent.isComposing) return;
  event.preventDefault();
  event.stopPropagation();
  close();
};
