/** Loads something once for all who ask, and once for each key if there are keys. A failure is forgotten, so the next call asks again. */
export function sharedLoad<T, Key extends readonly unknown[] = []>(ask: (...key: Key) => Promise<T>) {
  const loads = new Map<string, { answer: Promise<T>; value?: T }>();

  function reload(...key: Key): Promise<T> {
    const name = JSON.stringify(key);
    const own = { ...loads.get(name), answer: ask(...key) };
    loads.set(name, own);
    own.answer.then(
      value => {
        own.value = value;
      },
      () => loads.get(name) === own && loads.delete(name),
    );
    return own.answer;
  }

  return {
    load: (...key: Key): Promise<T> => loads.get(JSON.stringify(key))?.answer ?? reload(...key),
    reload,
    /** The last answer, without asking. */
    known: (...key: Key): T | undefined => loads.get(JSON.stringify(key))?.value,
    forget: (): void => loads.clear(),
  };
}
