import type { KeyboardEvent } from 'react';

/** For a form that stands in the page: Escape does what its Cancel does. An open list in it takes the key first. */
export const closeOnEscape = (close: () => void) => (event: KeyboardEvent) => {
  if (event.key !== 'Escape' || event.defaultPrevented || event.nativeEvent.isComposing) return;
  event.preventDefault();
  event.stopPropagation();
  close();
};
