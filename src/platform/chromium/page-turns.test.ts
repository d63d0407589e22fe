import { expect, test } from 'vitest';
import { PageTurns } from './page-turns.js';

test('a page has one turn before the first click, and one for each click', () => {
  const turns = new PageTurns();
  expect([turns.take(), turns.take()]).toEqual([true, false]);
  turns.noteClick();
  turns.noteClick();
  expect([turns.take(), turns.take()]).toEqual([true, false]);
});

test('the files of one click are asked for in turn until the user cancels', async () => {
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
  expect(await handOut('f')).toEqual(['f']);
  expect(asked).toEqual(['a', 'c', 'd', 'no 1', 'f']);
});
