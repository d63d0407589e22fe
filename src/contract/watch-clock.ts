const EVERY_MS = 10_000;

/** Notices a sleep by the clock: timers stop while the computer sleeps, so the clock has jumped when they go on. */
export function watchClock(woke: () => void): () => void {
  let last = Date.now();
  const timer = setInterval(() => {
    const now = Date.now();
    if (now - last > 3 * EVERY_MS) woke();
    last = now;
  }, EVERY_MS);
  return () => clearInterval(timer);
}
