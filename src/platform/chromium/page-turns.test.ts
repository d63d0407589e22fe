import { expect, test } from 'vitest';
import { PageTurns } from './page-turns.js';

test('a page may open something once before the first click, and once after each click', () => {
  const turns = new PageTurns();
  expect([turns.takeTurn(), turns.takeTurn()]).toEqual([true, false]);
  turns.noteClick();
  turns.noteClick();
  expect([turns.takeTurn(), turns.takeTurn()]).toEqual([true, false]);
});

test('the user is asked about the files of one click one after the other, until one is cancelled', async () => {
  const turns = new PageTurns();
  const asked: string[] = [];
  const handOut = (...names: string[]) =>
    Promise.all(
      names.map(name =>
        turns.chooseFile(async () => {
          asked.push(name);
          return name.startsWith('no') ? null : name;
        }),
      ),
    );
  expect(await handOut('a', 'b')).toEqual(['a', null]); // nobody has clicked yet
  turns.noteClick();
  expect(await handOut('c', 'd', 'no 1', 'e')).toEqual(['c', 'd', null, null]);
  turns.noteClick();
  void turns.chooseFile(() => new Promise(() => {})); // the user does not see the question, and clicks again
  turns.noteClick();
  expect(await handOut('f')).toEqual(['f']);
  expect(asked).toEqual(['a', 'c', 'd', 'no 1', 'f']);
});
