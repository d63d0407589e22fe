interface Asked<T> {
  answer: Promise<T>;
  cameAt?: number;
}

/**
 * Calls `ask`, and keeps each result for `lifetime` milliseconds after it came. Calls with the same arguments share it until
 * then. A failure is not kept.
 */
export function remembered<A extends string[], T>(lifetime: number, ask: (...args: A) => Promise<T>, now = () => Date.now()) {
  const kept = new Map<string, Asked<T>>();
  const keyOf = (args: string[]) => args.join('\0');

  /** A result that has not come yet is never old. The clock may have been set back. */
  const isOld = ({ cameAt }: Asked<T>) => cameAt !== undefined && Math.abs(now() - cameAt) >= lifetime;

  function dropOld(): void {
    for (const [key, asked] of kept) {
      if (isOld(asked)) kept.delete(key);
    }
  }

  function recall(...args: A): Promise<T> {
    const key = keyOf(args);
    const known = kept.get(key);
    if (known && !isOld(known)) return known.answer;
    dropOld();
    const asked: Asked<T> = { answer: ask(...args) };
    kept.set(key, asked);
    asked.answer.then(
      () => (asked.cameAt = now()),
      () => kept.delete(key),
    );
    return asked.answer;
  }

  /** Without arguments, forgets all results. */
  const forget = (...args: A | []) => (args.length > 0 ? kept.delete(keyOf(args)) : kept.clear());
  return Object.assign(recall, { forget });
}
