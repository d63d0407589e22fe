interface Asked<T> {
  answer: Promise<T>;
  cameAt?: number;
}

/**
 * Asks with `ask`, and keeps each answer for `lifetime` milliseconds after it came. Whoever asks the same until then shares it.
 * A failure is not kept.
 */
export function remembered<A extends string[], T>(lifetime: number, ask: (...args: A) => Promise<T>, now = () => Date.now()) {
  const kept = new Map<string, Asked<T>>();
  const keyOf = (args: string[]) => args.join('\0');

  function dropOld(): void {
    for (const [key, { cameAt = now() }] of kept) {
      if (Math.abs(now() - cameAt) >= lifetime) kept.delete(key); // the clock may have been set back
    }
  }

  function recall(...args: A): Promise<T> {
    dropOld();
    const key = keyOf(args);
    const known = kept.get(key);
    if (known) return known.answer;
    const asked: Asked<T> = { answer: ask(...args) };
    kept.set(key, asked);
    asked.answer.then(
      () => (asked.cameAt = now()),
      () => kept.delete(key),
    );
    return asked.answer;
  }

  /** Without arguments, all answers are forgotten. */
  const forget = (...args: A | []) => (args.length > 0 ? kept.delete(keyOf(args)) : kept.clear());
  return Object.assign(recall, { forget });
}
