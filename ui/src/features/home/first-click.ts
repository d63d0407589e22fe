import type { MouseEvent } from 'react';

/**
 * The click handler of a button that appears where another has just been clicked. It ignores the second half of a double
 * click, which would stop the reply that the first has started, approve the next card or delete the next thread.
 */
export const onFirstClick =
  (action: () => void) =>
  ({ detail }: MouseEvent): void => {
    if (detail < 2) action();
  };
