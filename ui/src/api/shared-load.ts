/**
 * Loads something once for all who ask, and once for each key if there are keys. A failure is forgotten, so the next call asks
 * again; so is an answer after `keepMs`.
 */
export function sharedLoad<T, Key extends readonly unknown[] = []>(ask: (...key: Key) => Promise<T>, { keepMs = Infinity } = {}) {
  const loads = new Map<string, { answer: Promise<T>; askedAt: number; value?: T }>();

  function reload(...key: Key): Promise<T> {
    const name = JSON.stringify(key);
    const started = { ...loads.get(name), answer: ask(...key), askedAt: Date.now() };
    loads.set(name, started);
    started.answer.then(
      value => {
        started.value = value;
      },
      () => loads.get(name) === started && loads.delete(name),
    );
    return started.answer;
  }

  function load(...key: Key): Promise<T> {
    const kept = loads.get(JSON.stringify(key));
    return kept && Date.now() - kept.askedAt < keepMs ? kept.answer : reload(...key);
  }

  return {
    load,
    reload,
    /** The last answer, without asking. */
    known: (...key: Key): T | undefined => loads.get(JSON.stringify(key))?.value,
    forget: (): void => loads.clear(),
  };
}
