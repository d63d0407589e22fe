/*
 * Tests the logic behind the diff view without rendering a component: parsing, division into
 * blocks, marking of edits, which files start open, and how hidden characters are shown.
 */
import { expect, test } from 'vitest';
import type { ChangedFile } from '#contract/taskgit.js';
import { blocksOf } from './blocks.js';
import { pathLabel, shouldExpandDiffFile } from './changed-files.js';
import { linePieces } from './line-pieces.js';
import { parseDiffByPath, reviewLineOf } from './parse-diff.js';

/**
 * Wraps the lines in a minimal diff of a file `x` and runs the real parser. The empty last item
 * ends the text with a newline.
 */
const hunkOf = (header: string, lines: string[]) =>
  parseDiffByPath(['diff --git a/x b/x', '--- a/x', '+++ b/x', header, ...lines, ''].join('\n')).get('x')!.hunks[0]!;

test('lines that look like headers are content, and each has the number that a note refers to', () => {
  const { changes } = hunkOf('@@ -5,2 +7,2 @@', ['--- a/y', '+++ b/y', ' diff --git a/y b/y']);
  expect(changes.map(line => [line.content, reviewLineOf(line)])).toEqual([
    ['-- a/y', 5],
    ['++ b/y', 7],
    ['diff --git a/y b/y', 8],
  ]);
});

// 400 deleted, 350 added and one unchanged line make 751. Both layouts exceed the 300 rows of a
// passage, so a passage boundary is crossed too. The set reveals a line that occurs twice.
test.each(['unified', 'split'] as const)('the blocks of a long hunk hold each of its lines once in the %s layout', layout => {
  const hunk = hunkOf('@@ -1,401 +1,351 @@', [...Array<string>(400).fill('-old'), ...Array<string>(350).fill('+new'), ' same']);
  const lines = blocksOf(hunk, layout).flatMap(block => block.hunk.changes);
  expect([lines.length, new Set(lines).size]).toEqual([751, 751]);
});

test.each([
  ['const total = price * 2;', 'const total = prize * 2;', 'price'],
  ['return nothing;', 'let other = 1', ''],
])('"%s" beside "%s" has "%s" marked', (line, other, marked) => {
  // The second pair has too little in common, so nothing is marked.
  const pieces = linePieces(line, other, undefined);
  expect(pieces.map(piece => piece.text).join('')).toBe(line);
  expect(pieces.find(piece => piece.edited)?.text ?? '').toBe(marked);
});

// In turn: 11 files exceed the limit of 10; 10 * 200 is exactly the allowed 2000; 2001 is too
// much; 401 exceeds the limit for one file, while 400 does not.
test.each([
  [Array<number>(11).fill(1), 0],
  [Array<number>(10).fill(200), 10],
  [[201, ...Array<number>(9).fill(200)], 0],
  [[401, 400, 1], 2],
])('of files with %j changed lines, %i start expanded', (sizes, expanded) => {
  const files = sizes.map(additions => ({ additions, deletions: 0, omitted: false }) as ChangedFile);
  expect(files.filter(file => shouldExpandDiffFile(file, files))).toHaveLength(expanded);
});

test('characters that would hide a change or reorder the code are shown by name', () => {
  const shown = (line: string, other?: string) =>
    linePieces(line, other, undefined)
      .map(piece => piece.text)
      .join('');
  // A carriage return is named only when the other line lacks it, as it is then the whole change.
  expect(shown('if (admin) /* \u202e } \u2066 */')).toBe('if (admin) /* <U+202E> } <U+2066> */');
  expect(shown('same\r', 'same')).toBe('same<CR>');
  expect(shown('same\r')).toBe('same\r');
  expect(pathLabel({ path: 'src/\u202egnp.ts', oldPath: null })).toBe('src/<U+202E>gnp.ts');
});
