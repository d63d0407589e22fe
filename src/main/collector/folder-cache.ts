/** Keeps what `ask` answers about a folder for so many milliseconds. Calls that come meanwhile share the one question. */
export function cachedByFolder<T>(lifetime: number, now: () => number, ask: (folder: string) => Promise<T>) {
  const cache = new Map<string, { answer: Promise<T>; at: number }>();
  return (folder: string): Promise<T> => {
    const known = cache.get(folder);
    if (known && Math.abs(now() - known.at) < lifetime) return known.answer;
    const answer = ask(folder);
    cache.set(folder, { answer, at: now() });
    return answer;
  };
}
