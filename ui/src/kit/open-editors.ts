import { createContext, use, useEffect } from 'react';

/**
 * Lets a table know that one of its cells is being edited, so that it can keep its rows still meanwhile. An editor calls the
 * function when it opens, and the returned function when it closes.
 */
export const OpenEditors = createContext<(() => () => void) | null>(null);

export function useOpenEditor(open: boolean): void {
  const opened = use(OpenEditors);
  useEffect(() => (open ? opened?.() : undefined), [open, opened]);
}
