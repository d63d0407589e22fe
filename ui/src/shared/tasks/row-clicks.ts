import type { MouseEvent } from 'react';

/**
 * For rows that show their task at a click and open it at a double click. The first click may open the context pane, and
 * another row comes to lie under the second one: the row that was clicked first is meant.
 */
export function rowClicks<T>(show: (row: T) => void, open: (row: T) => void) {
  let clicked: T | null = null;
  return {
    onRowClick(row: T) {
      clicked = row;
      show(row);
    },
    /** The list's capture handler, which has to see every click before the rows do. */
    onListClickCapture(event: MouseEvent) {
      if (event.detail < 2) clicked = null;
      else if (clicked) {
        event.stopPropagation();
        if (event.detail === 2) open(clicked);
      }
    },
  };
}
