/*
 * Compares the results of `inline` for single lines and of `markdownToHtml` for whole texts with
 * exact strings. Last come inputs of about four million characters that match almost nothing,
 * where the check is that the conversion finishes at all.
 */
import { expect, test } from 'vitest';
import { inline, markdownToHtml } from './new-wiki-text.js';

// Raw lines go in, as `inline` escapes them itself. So a typed "<0>" is already "&lt;0&gt;" when
// placeholders are put back, and cannot fetch the code set aside as number 0.
test.each([
  ['**a** *b* `c` [d](https://e.test/f)', '<strong>a</strong> <em>b</em> <code>c</code> <a href="https://e.test/f">d</a>'],
  ['Run `SELECT *` and `COUNT(*)`', 'Run <code>SELECT *</code> and <code>COUNT(*)</code>'],
  ['`[a](https://b.test)` <0>', '<code>[a](https://b.test)</code> &lt;0&gt;'],
  ['**[a](https://b.test/c*d*e)**', '<strong><a href="https://b.test/c*d*e">a</a></strong>'],
  ['[a](https://b.test/?c="d"&e)', '<a href="https://b.test/?c=&quot;d&quot;&amp;e">a</a>'],
  ['[x] [[a](https://b.test)) [c](https://d.test', '[x] <a href="https://b.test">[a</a>) [c](https://d.test'],
  ['[a](javascript:alert(1)) [](https://b.test) 2 * 3 * 4', '[a](javascript:alert(1)) [](https://b.test) 2 * 3 * 4'],
])('the line %j', (line, html) => expect(inline(line)).toBe(html));

// A list that is interrupted counts on: "c" has its own `ul`, so "3. d" opens an `ol` with
// `start="3"`. The indent of a fence is taken from its lines, which leaves "f" two spaces.
test.each([
  ['## Title\n\n- a\n  * **b**', '<h2>Title</h2>\n<ul>\n<li>a</li>\n<li><strong>b</strong></li>\n</ul>'],
  ['a\r\n*b*\r\rc', '<p>a<br><em>b</em></p>\n<p>c</p>'],
  ['- a\n1. b\n7) c\nd', '<ul>\n<li>a</li>\n</ul>\n<ol>\n<li>b</li>\n<li>c</li>\n</ol>\n<p>d</p>'],
  ['####### a\n#b', '<p>####### a<br>#b</p>'],
  [
    '1. a\n\n2. b\n   - c\n3. d\n   ```sh\n   e\n     f\n  ```\n4. g',
    '<ol>\n<li>a</li>\n<li>b</li>\n</ol>\n<ul>\n<li>c</li>\n</ul>\n<ol start="3">\n<li>d</li>\n</ol>\n<pre><code>e\n  f</code></pre>\n<ol start="4">\n<li>g</li>\n</ol>',
  ],
  ['a\n```ts\n# <b> *c*\n\n```\nd', '<p>a</p>\n<pre><code># &lt;b&gt; *c*\n</code></pre>\n<p>d</p>'],
  [
    '- <details><summary>a</summary>b</details>\n- c',
    '<details data-open="0">\n<summary>a</summary>\n<p>b</p>\n</details>\n<ul>\n<li>c</li>\n</ul>',
  ],
  ['```\n- a', '<pre><code>- a</code></pre>'],
  ['', ''],
])('the text %j', (markdown, html) => expect(markdownToHtml(markdown)).toBe(html));

test.each(['[', '](', '[a](https://', '*', '`a', '# '])('a long text of nothing but %j ends', piece => {
  const text = piece.repeat(4_000_000 / piece.length); // a loop in a loop would take hours
  expect(markdownToHtml(text)).not.toBe('');
});
