/** Removes a listener. */
export type Off = () => void;

/** A list of listeners. */
export class Signal<A extends unknown[] = [], R = void> {
  #listeners = new Set<(...a: A) => R>();

  get size(): number {
    return this.#listeners.size;
  }

  on = (f: (...a: A) => R): Off => {
    this.#listeners.add(f);
    return () => void this.#listeners.delete(f);
  };

  emit(...a: A): R[] {
    return [...this.#listeners].map(f => f(...a));
  }
}

/** Resolves when the signal is next emitted. */
export function next(s: { on(f: () => void): Off }): Promise<void> {
  return new Promise(resolve => {
    const off = s.on(() => {
      off();
      resolve();
    });
  });
}

/** Calls all listeners at once, and returns whether every one of them agreed. */
export async function allAgree(s: Signal<[], boolean | Promise<boolean>>): Promise<boolean> {
  return (await Promise.all(s.emit())).every(Boolean);
}

export const sleep = (ms: number) => new Promise<void>(r => setTimeout(r, ms));

/** The promise's value, or `late` when it takes longer than `ms`. */
export function within<T, L>(ms: number, p: Promise<T>, late: L): Promise<T | L> {
  let timer: NodeJS.Timeout;
  return Promise.race([
    p,
    new Promise<L>(r => {
      timer = setTimeout(r, ms, late);
    }),
  ]).finally(() => clearTimeout(timer));
}
