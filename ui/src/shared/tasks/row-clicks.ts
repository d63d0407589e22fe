import type { MouseEvent } from 'react';

/**
 * For rows that preview their task on a click and open it on a double click. The first click may open the details pane, which
 * moves the rows, so that the second click hits another one. The row of the first click is opened.
 */
export function rowClicks<T>(show: (row: T) => void, open: (row: T) => void) {
  let clicked: T | null = null;
  return {
    onRowClick(row: T) {
      clicked = row;
      show(row);
    },
    /** For the capture phase of the list, which sees every click before the rows do. */
    onListClickCapture(event: MouseEvent) {
      if (event.detail < 2) clicked = null;
      else if (clicked) {
        event.stopPropagation();
        if (event.detail === 2) open(clicked);
      }
    },
  };
}
