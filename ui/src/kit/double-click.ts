import type { MouseEvent } from 'react';

/**
 * For `onClickCapture` around a list whose buttons change it. The second click of a double click would undo the first, or hit the
 * row that has moved under the pointer meanwhile.
 */
export function dropSecondClick(event: MouseEvent): void {
  const button = (event.target as Element).closest('button');
  // Clicks in a popover pass through here too, and a calendar is leafed through quickly.
  if (event.detail < 2 || !event.currentTarget.contains(button)) return;
  event.preventDefault();
  event.stopPropagation();
}

/** What stands above the page and may close with a click in it. */
const POPUP = '[role=menu], [role=listbox], [role=dialog], [role=alertdialog]';

/** The second click of a double click in a menu or dialog would hit whatever the first one has uncovered, such as another row. */
export function keepDoubleClickInPlace(): () => void {
  let clicked: Element | null = null;
  const onClick = (event: globalThis.MouseEvent) => {
    if (event.detail < 2 || !clicked || clicked.isConnected) {
      clicked = (event.target as Element).closest(POPUP);
      return;
    }
    event.preventDefault();
    event.stopPropagation();
  };
  window.addEventListener('click', onClick, { capture: true });
  return () => window.removeEventListener('click', onClick, { capture: true });
}
