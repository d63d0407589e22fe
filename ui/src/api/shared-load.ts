import { ageOf } from './age.js';

/**
 * Returns functions that load something once for all callers, or once for each key. A failure is not kept, so the next call tries
 * again. After `keepMs`, the next call also loads again.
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
    return kept && ageOf(kept.askedAt) < keepMs ? kept.answer : reload(...key);
  }

  return {
    load,
    reload,
    /** The last value, without a request. */
    known: (...key: Key): T | undefined => loads.get(JSON.stringify(key))?.value,
    forget: (): void => loads.clear(),
  };
}
