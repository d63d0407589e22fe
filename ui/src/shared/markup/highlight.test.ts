/*
 * Checks how code is split into coloured tokens, when the result is null, and how long results are
 * kept. The calls share one highlighter and one cache within the module, so a grammar loaded by
 * one test is ready for the next. Cached results are told apart by identity, not by content.
 */
import { expect, test } from 'vitest';
import { highlightCode, resolveLanguage } from './highlight.js';

// Names are trimmed and lowercased first. `constructor` would be found by a plain property lookup
// on an object, but must give null.
test('a language is known by its name or an alias', () => {
  expect([' TS ', 'tsx', 'console', 'vue', 'rust', 'constructor', ''].map(resolveLanguage)).toEqual([
    'typescript',
    'tsx',
    'shellscript',
    'html',
    null,
    null,
    null,
  ]);
});

test('tokens keep the text and have the colours of both themes', async () => {
  const code = 'const seats = 3;\n\n// free';
  const lines = (await highlightCode(code, 'ts'))!;
  expect(lines.map(line => line.map(token => token.content).join('')).join('\n')).toBe(code);
  const { style } = lines[0]![0]!;
  expect(style['--shiki-light']).toMatch(/^#/);
  expect(style['--shiki-dark']).not.toBe(style['--shiki-light']);
});

test('long code lets the page do other work meanwhile, and a comment keeps its colour to its end', async () => {
  // Loads the engine and the grammar beforehand, so that the timer below can only get its turn
  // from the pauses between slices.
  await highlightCode('loaded', 'ts');
  const code = `/*\n${'const seats = 3;\n\n'.repeat(400)}*/\n`;
  let hadTurn = false;
  setTimeout(() => (hadTurn = true));
  const lines = (await highlightCode(code, 'ts'))!;
  expect(hadTurn).toBe(true);
  expect(lines.map(line => line.map(token => token.content).join('')).join('\n')).toBe(code);
  // The code is tokenized in five slices, all but the first starting inside the comment. A single
  // colour pair shows that the grammar state is handed on.
  expect(new Set(lines.flat().map(({ style }) => `${style['--shiki-light']} ${style['--shiki-dark']}`)).size).toBe(1);
});

test.each(['tsx', 'js', 'json', 'sh', 'php', 'py', 'sql', 'yml', 'css', 'html', 'diff', 'md'])(
  'the grammar for %s runs on the regular expressions of the page',
  async language => expect(await highlightCode('a = "b" <c> {d: 1}', language)).not.toBeNull(),
);

test('unknown languages and very long code stay plain', async () => {
  expect(await highlightCode('fn main() {}', 'rust')).toBeNull();
  expect(await highlightCode('1'.repeat(30_001), 'json')).toBeNull();
});

test('the 80 newest results are kept, whatever was requested since', async () => {
  const first = await highlightCode('0', 'json');
  for (let n = 1; n < 80; n++) await highlightCode(String(n), 'json');
  // This hit must not renew the entry: `0` remains the oldest of 80, and the next new result
  // pushes it out.
  expect(await highlightCode('0', 'json')).toBe(first);
  await highlightCode('80', 'json');
  expect(await highlightCode('0', 'json')).not.toBe(first);
});
