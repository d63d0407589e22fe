import { createContext, use, useEffect } from 'react';

/**
 * Tells a table that one of its cells is being edited, so that it can keep its rows in place meanwhile. An editor calls the
 * function when it opens, and the returned function when it closes.
 */
export const OpenEditors = createContext<(() => () => void) | null>(null);

export function useOpenEditor(open: boolean): void {
  const opened = use(OpenEditors);
  useEffect(() => (open ? opened?.() : undefined), [open, opened]);
}

/** Moves the focus from a cell's field to the one below it, as Enter does in a spreadsheet. */
export function focusBelow(field: HTMLElement): void {
  const cell = field.closest('td');
  if (!cell) return;
  let row = cell.parentElement!.nextElementSibling;
  while (row && row.children.length < 2) row = row.nextElementSibling; // the heading of a group
  row?.children[cell.cellIndex]?.querySelector<HTMLElement>('input, button')?.focus();
}
