/** Runs the jobs of one key one after the other, in the order in which they came. A failed job does not stop the next. */
export function createKeyedQueue() {
  const lastOf = new Map<string, Promise<unknown>>();
  return <T>(key: string, job: () => Promise<T>): Promise<T> => {
    const result = (lastOf.get(key) ?? Promise.resolve()).then(job);
    const forget = () => lastOf.get(key) === settled && lastOf.delete(key);
    const settled: Promise<unknown> = result.then(forget, forget);
    lastOf.set(key, settled);
    return result;
  };
}

export type KeyedQueue = ReturnType<typeof createKeyedQueue>;
