/*
 * Checks the text helpers with strings whose visible characters, code units and Unicode forms
 * disagree. Each case passes literals straight to the helpers, so none depends on another.
 */
import { expect, test } from 'vitest';
import { compareNames, cut, cutStart, isolated, searchFor, searchForWords, shorten, withVisibleControls } from './text.js';

test.each([
  ['plain', 3, 'pla', 'ain'],
  ['a👍b', 2, 'a', 'b'],
  ['👩‍💻👩‍💻', 7, '👩‍💻', '👩‍💻'], // one person at a computer takes five units
  ['e\u0301e\u0301', 3, 'e\u0301', 'e\u0301'],
  ['short', 5, 'short', 'short'],
  ['none', 0, '', ''],
])('%s is cut to %i units without halving a character', (text, max, start, end) => {
  // In 'a👍b' with 2, both cuts land inside the emoji: `cut` steps back to 1, `cutStart` forward to
  // 3.
  expect([cut(text, max), cutStart(text, max)]).toEqual([start, end]);
});

test('a shortened text ends in dots, and a text that is one character with many accents does not vanish', () => {
  expect([shorten('one two', 3), shorten('one', 3)]).toEqual(['one...', 'one']);
  // Only 64 units before the cut are examined, so the character seems to start at 136, and 136
  // units remain.
  expect(cut(`e${'\u0301'.repeat(500)}`, 200).length).toBeGreaterThan(100);
});

// The test adds blanks around the typed text, which `searchFor` has to trim; the null must be
// skipped.
test.each([
  ['café', 'The cafe\u0301'], // as a Mac writes file names
  ['cafe', 'CAFÉ'],
  ['istanbul', 'İstanbul'],
  ['ISIK', 'ışık'],
  ['strasse', 'Straße'],
  ['file', 'a ﬁle'],
  ['log\u200bin\u00a0page', 'The log\u00adin page'],
  ['don’t “skip”', `Don't "skip"`],
  ['', 'anything'],
])('"%s" finds %s', (typed, text) => expect(searchFor(` ${typed} `)(null, 'other', text)).toBe(true));

test('marks that are letters of their own make a difference', () => {
  // が decomposes into か and a mark outside the accents that are removed, then is composed again.
  expect([searchFor('か')('が'), searchFor('x')('が', undefined)]).toEqual([false, false]);
});

// "vie tas" matches across two of the texts.
test.each([
  ['', true],
  ['  ', true],
  ['tásks GO', true],
  ['vie tas', true],
  ['go board', false],
])('the words %j are found in "Go to Tasks": %s', (typed, found) =>
  expect(searchForWords(typed)('Go to Tasks', 'open', 'view')).toBe(found),
);

test('names stand in the order in which people count', () => {
  expect(['Sprint 10', 'sprint 2', 'Épic', 'Zeta', 'Sprint 1'].sort(compareNames)).toEqual([
    'Épic',
    'Sprint 1',
    'sprint 2',
    'Sprint 10',
    'Zeta',
  ]);
});

test('characters that reorder a text are replaced by their names', () => {
  expect(withVisibleControls('rm \u202egpj.exe\u2069')).toBe('rm <U+202E>gpj.exe<U+2069>');
});

test('a name that would reverse the sentence around it is isolated, any other does not change', () => {
  // One Hebrew letter anywhere is enough.
  expect([isolated('Ann'), isolated('#4 דוד')]).toEqual(['Ann', '\u2068#4 דוד\u2069']);
});
