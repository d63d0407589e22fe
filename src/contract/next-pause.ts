const SLOW_MS = 1000;
const MAX_SPREAD_MS = 60_000;

/**
 * The pause before a server is asked again, if its last answer took so long. When a server has stood still, it answers all copies
 * of the app at once. If all then paused for the same time, they would go on asking in the same second.
 */
export function nextPause(pause: number, took: number): number {
  return took < SLOW_MS ? pause : pause + Math.random() * Math.min(10 * took, pause, MAX_SPREAD_MS);
}
