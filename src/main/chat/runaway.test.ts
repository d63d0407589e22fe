/*
 * Feeds one detector the tool events of a long turn and checks on which side of the character
 * limit the sum falls.
 */
import { expect, test } from 'vitest';
import { createRunawayTest } from './runaway.js';

test('an hour of large wiki pages is no runaway, also when the agent repeats each page until its call has ended', () => {
  const hasRunAway = createRunawayTest();
  // JSON writes `\n` as two characters: 115,000 per event, 345,000 per call, about 8.6 million
  // after 25 calls.
  const page = { content: '<p>Ten characters</p>\n'.repeat(5000) };
  const write = (id: string) =>
    (['running', 'running', 'done'] as const).some(status => hasRunAway({ type: 'tool', id, status, input: page }));
  const calls = Array.from({ length: 200 }, (_, call) => `call ${call}`);
  expect(calls.slice(0, 25).some(write)).toBe(false);
  expect(calls.slice(25).some(write)).toBe(true);
});
