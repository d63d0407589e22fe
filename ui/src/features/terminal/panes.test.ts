/*
 * Checks how panes are split, stored and removed, which pane is nearest, and which links are
 * disguised. Plain boxes take the place of page elements, so nothing has to be drawn.
 */
import { expect, test } from 'vitest';
import { isDisguised } from './links.js';
import { nearestPane } from './nearest-pane.js';
import { paneLeaves, parsePanes, removePane, serializePanes, splitPane } from './pane-tree.js';

test('a tree can be stored and read again, and a sibling takes the place of a closed pane', () => {
  const two = splitPane(parsePanes(undefined), 'main', 'right', '/shop')!;
  const three = splitPane(two.tree, two.added, 'down', undefined)!;
  const stored = parsePanes(serializePanes(three.tree));
  // The last pane's undefined folder is lost in JSON, which toEqual accepts.
  expect(stored).toEqual(three.tree);
  // The closed pane shared the inner split with the third one, which moves up into the outer
  // split.
  expect(removePane(stored, two.added)).toMatchObject({ dir: 'right', a: { id: 'main' }, b: { type: 'leaf', id: three.added } });
});

const leaf = (id: string) => ({ type: 'leaf', id });
// In turn: broken JSON, no main pane, the same id twice, and a split with one side.
test.each([
  '{',
  JSON.stringify(leaf('other')),
  JSON.stringify({ type: 'split', id: 's', dir: 'right', a: leaf('main'), b: leaf('main') }),
  JSON.stringify({ type: 'split', id: 's', dir: 'right', a: leaf('main') }),
])('the damaged tree %s becomes the main pane alone', stored => {
  expect(paneLeaves(parsePanes(stored))).toEqual([leaf('main')]);
});

// Pane 0 ends at 100, so a left edge of 97 gives a gap of -3, within the tolerance of 4. Gaps of 0
// and 4 tie, and the offset of 10 beats 80; a gap of 5 no longer ties.
test.each<[string, [left: number, top: number][], string | undefined]>([
  ['none on that side', [[-100, 0]], undefined],
  ['an overlap of 3 pixels', [[97, 0]], '1'],
  ['an overlap of 5 pixels', [[95, 0]], undefined],
  [
    'equal gaps: the one in line',
    [
      [100, 80],
      [104, 10],
    ],
    '2',
  ],
  [
    'unequal gaps: the nearer one',
    [
      [100, 80],
      [105, 10],
    ],
    '1',
  ],
])('to the right with %s', (_, others, found) => {
  const handles = [[0, 0] as const, ...others].map(([left, top], i) => {
    const box = { left, top, right: left + 100, bottom: top + 100 };
    return [String(i), { element: { getBoundingClientRect: () => box } }] as const;
  });
  expect(nearestPane('0', 'right', new Map(handles))).toBe(found);
});

// Only hosts are compared, whatever their case. "v1.2.0" is no address, as its last part has no
// letters.
test.each([
  ['https://bank.test/login', 'https://evil.test/?https://bank.test/login', true],
  ['bank.test', 'https://evil.test/', true],
  ['Bank.test/a', 'https://bank.test/b', false],
  ['Pull request 12', 'https://github.com/acme/shop/pull/12', false],
  ['v1.2.0', 'https://github.com/acme/shop/releases/v1.2.0', false],
])('a link that reads %s and opens %s is disguised: %s', (text, url, expected) => {
  expect(isDisguised(text, url)).toBe(expected);
});
