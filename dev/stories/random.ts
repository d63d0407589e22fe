// Random choices that a number repeats.

/** Returns one of the items, or undefined if there are none. */
export type Choose = <T>(items: readonly T[]) => T | undefined;

/** Numbers from 0 to 1 that look random, and are the same for the same seeds. */
export function randomOf(...seeds: number[]): () => number {
  let state = seeds.reduce((mixed, seed) => Math.imul(mixed ^ seed, 0x9e3779b1) ^ (mixed >>> 15), 1);
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    const once = Math.imul(state ^ (state >>> 15), state | 1);
    const twice = once ^ (once + Math.imul(once ^ (once >>> 7), once | 61));
    return ((twice ^ (twice >>> 14)) >>> 0) / 2 ** 32;
  };
}

export const chooseBy =
  (random: () => number): Choose =>
  items =>
    items[Math.floor(random() * items.length)];
