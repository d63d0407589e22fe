import type { RefObject } from 'react';

/**
 * Scrolls a list by as much as the bars above it grow or shrink, so that its rows stay under the pointer. A list that is scrolled
 * to its top stays there unless the pointer is on it. Returns a function that stops this.
 */
export function holdRows(above: HTMLElement, list: RefObject<HTMLElement | null>): () => void {
  let height = above.offsetHeight;
  const observer = new ResizeObserver(() => {
    const by = above.offsetHeight - height;
    height += by;
    const rows = list.current;
    if (!rows || by === 0 || (rows.scrollTop === 0 && !rows.matches(':hover'))) return;
    const atEnd = rows.scrollTop + rows.clientHeight >= rows.scrollHeight - 1;
    if (by > 0 || !atEnd) rows.scrollTop += by; // at its end, the list keeps its last row at the lower edge by itself
    const active = rows.querySelector('[data-active]');
    if (active && active.getBoundingClientRect().bottom > rows.getBoundingClientRect().top)
      active.scrollIntoView({ block: 'nearest' });
  });
  observer.observe(above);
  return () => observer.disconnect();
}
