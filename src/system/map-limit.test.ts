/*
 * Checks that `mapLimit` keeps two conversions running while items wait, whatever order they end
 * in.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { mapLimit } from './map-limit.js';

test('only a limited number of conversions run at a time, and the results are in the order of the items', async () => {
  const running = new Set<number>();
  const sizes: number[] = [];
  async function convert(item: number): Promise<number> {
    running.add(item);
    sizes.push(running.size);
    // Larger items take more turns, so 1 is done before 5 although it starts later.
    for (let turn = item; turn > 0; turn--) await nextTurn();
    running.delete(item);
    return item * 10;
  }
  expect(await mapLimit([5, 1, 3, 2, 4], 2, convert)).toEqual([50, 10, 30, 20, 40]);
  expect(sizes).toEqual([1, 2, 2, 2, 2]);
});
