/** Gaps that differ by no more than this count as equal, and panes may overlap by it. */
const PANE_TIE_TOLERANCE_PX = 4;

export type Direction = 'left' | 'right' | 'up' | 'down';
type Box = Pick<DOMRect, 'left' | 'right' | 'top' | 'bottom'>;

function distance(from: Box, to: Box, direction: Direction): { gap: number; offset: number } {
  const gaps = { left: from.left - to.right, right: to.left - from.right, up: from.top - to.bottom, down: to.top - from.bottom };
  const sideways = direction === 'left' || direction === 'right';
  const centre = (box: Box) => (sideways ? box.top + box.bottom : box.left + box.right) / 2;
  return { gap: gaps[direction], offset: Math.abs(centre(to) - centre(from)) };
}

/** The closest pane in that direction; among equally close ones, the one that is best aligned. */
export function nearestPane(
  paneId: string,
  direction: Direction,
  handles: ReadonlyMap<string, { element: { getBoundingClientRect(): Box } }>,
): string | undefined {
  const from = handles.get(paneId)?.element.getBoundingClientRect();
  if (!from) return undefined;
  let best: { id: string; gap: number; offset: number } | undefined;
  for (const [id, { element }] of handles) {
    const { gap, offset } = distance(from, element.getBoundingClientRect(), direction);
    if (id === paneId || gap < -PANE_TIE_TOLERANCE_PX) continue;
    const tied = best && Math.abs(gap - best.gap) <= PANE_TIE_TOLERANCE_PX;
    if (!best || (tied ? offset < best.offset : gap < best.gap)) best = { id, gap, offset };
  }
  return best?.id;
}
