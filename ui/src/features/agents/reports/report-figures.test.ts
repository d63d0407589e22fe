/*
 * Pins the edge cases of the report's figures: rounding near 0% and 100%, values exactly on a heat
 * step, bars too small to see, and ties for the busiest day. The functions are pure, so each test
 * only compares results.
 */
import { expect, test } from 'vitest';
import { barLength, cacheShare, dailySubtitle, dayLabel, heatStrength, tokenMix } from './report-figures.js';

/**
 * Halves the cached tokens between reading and writing, so a share is right only if both are
 * added: 456 beside 544 is 45.6%, shown as 46%.
 */
const tokens = (cache: number, output: number, input = 0) => ({
  total: cache + output + input,
  input,
  output,
  cache_read: cache / 2,
  cache_write: cache / 2,
});

test.each([
  [0, 0, '0%'],
  [10, 0, '100.0%'],
  [5, 995, '0.5%'],
  [456, 544, '46%'],
  [995, 5, '99.5%'],
])('%s cached tokens beside %s others are a share of %s', (cache, output, share) => {
  expect(cacheShare(tokens(cache, output))).toBe(share);
});

test('a day with exactly the value of a step of the heat grid counts as below it, and the smallest use can be seen', () => {
  expect([0, 1, 25, 26, 50, 75, 76, 100].map(used => heatStrength(used, 100))).toEqual([0, 25, 25, 50, 50, 75, 100, 100]);
  expect([barLength(0, 0), barLength(1, 5e6), barLength(5e6, 5e6)]).toEqual([0, 2, 100]);
});

test('the token mix begins with its largest part, and a tiny share differs from none', () => {
  // One token of 10,000 is 0.01%, hence the "<0.1%".
  expect(tokenMix(tokens(0, 1, 9999)).map(({ label, share }) => `${label} ${share}`)).toEqual([
    'Input 100.0%',
    'Output <0.1%',
    'Prompt cache 0.0%',
  ]);
});

test('the busiest day is the first one of equal days, and there is none without use', () => {
  const days = (...used: number[]) => used.map((count, at) => ({ period: `2026-05-0${at + 1}`, tokens: count, sessions: 1 }));
  expect(dailySubtitle(days(0, 7, 7))).toBe(`Tokens per day, last 6 weeks. 2 active days, busiest ${dayLabel('2026-05-02')}`);
  expect(dailySubtitle(days(0))).toBe('Tokens per day, last 6 weeks. 0 active days');
});
