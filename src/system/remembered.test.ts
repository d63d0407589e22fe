import { expect, test } from 'vitest';
import { remembered } from './remembered.js';

test('a result is kept for its lifetime, even if the clock is set back, and a failure is not kept', async () => {
  let now = 5000;
  let asked = 0;
  const answer = remembered(
    1000,
    async (word: string) => {
      asked++;
      now += 2000;
      if (word === 'wrong') throw new Error('No');
      return `${word} ${asked}`;
    },
    () => now,
  );
  expect(await Promise.all([answer('a'), answer('a'), answer('b')])).toEqual(['a 1', 'a 1', 'b 2']);
  now += 999;
  expect(await answer('b')).toBe('b 2');
  now -= 3000;
  expect(await answer('b')).toBe('b 3');
  answer.forget('b');
  expect(await answer('b')).toBe('b 4');
  for (const _ of [1, 2]) await expect(answer('wrong')).rejects.toThrow('No');
  expect(asked).toBe(6);
});

test('calls at the same time share a result, even if none is kept', async () => {
  let asked = 0;
  const answer = remembered(0, async () => ++asked);
  expect(await Promise.all([answer(), answer()])).toEqual([1, 1]);
  expect(await answer()).toBe(2);
});
