import type { RefObject } from 'react';

/**
 * What stands above a list may wrap or grow. Its rows stay where the pointer is, unless that would hide the one under it.
 * With the pointer elsewhere, a list that is at its start stays there.
 * Answers the function that ends it.
 */
export function holdRows(above: HTMLElement, list: RefObject<HTMLElement | null>): () => void {
  let height = above.offsetHeight;
  const observer = new ResizeObserver(() => {
    const by = above.offsetHeight - height;
    height += by;
    const rows = list.current;
    if (!rows || by === 0 || (rows.scrollTop === 0 && !rows.matches(':hover'))) return;
    const atEnd = rows.scrollTop + rows.clientHeight >= rows.scrollHeight - 1;
    if (by > 0 || !atEnd) rows.scrollTop += by; // the end of a list stays at the lower edge by itself
    const active = rows.querySelector('[data-active]');
    if (active && active.getBoundingClientRect().bottom > rows.getBoundingClientRect().top)
      active.scrollIntoView({ block: 'nearest' });
  });
  observer.observe(above);
  return () => observer.disconnect();
}
