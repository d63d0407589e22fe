/*
 * Checks the unit and the rounding for each size of duration, from NaN up to hours.
 */
import { expect, test } from 'vitest';
import { formatElapsed } from './chat-times.js';

test('the duration of a turn has a suitable unit', () => {
  const times = [NaN, 0.2, 2500, 9999, 42_000, 65_000, 3_600_000, 7_203_000];
  expect(times.map(formatElapsed)).toEqual(['0ms', '1ms', '2.5s', '10s', '42s', '1m 5s', '1h', '2h 3s']);
});
