/*
 * Checks `resampleTo16k` with ramps whose samples equal their index, so each expected value is
 * simply a position in the input.
 */
import { expect, test } from 'vitest';
import { resampleTo16k } from './voice.js';

test('a recording is brought to 16 kHz', () => {
  const second = Float32Array.from({ length: 48_000 }, (_, i) => i);
  const resampled = resampleTo16k([second.subarray(0, 1000), second.subarray(1000)], 48_000);
  expect([resampled.length, resampled[1], resampled[15_999]]).toEqual([16_000, 3, 47_997]);
  expect(resampleTo16k([second], 16_000)).toEqual(second);
  // The ratio is 1.5, so output 1 lies halfway between samples 1 and 2.
  expect([...resampleTo16k([Float32Array.of(0, 1, 2)], 24_000)]).toEqual([0, 1.5]);
});
