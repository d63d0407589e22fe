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
