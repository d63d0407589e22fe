/*
 * Checks that a corrected Markdown text goes back into stored HTML together with what Markdown
 * does not show. A table of cases feeds one body, which first reads the stored HTML as Markdown
 * and then rewrites it from the edited text. The fragments below serve both as input and as part
 * of the expected result, so an element that should survive must come back exactly as it was. Two
 * separate tests follow: one swaps the converter for new lines, the other limits processor time
 * for a large table.
 */
import { expect, test } from 'vitest';
import { gfmToHtml } from './gfm-to-html.js';
import { htmlToMarkdown } from './html-to-markdown.js';
import { markdownToHtml } from './markdown-to-html.js';
import { rewriteHtml } from './rewrite-html.js';

const BO = '<span class="wkd-mention user" data-user="8">@Bo Ray</span>';
/**
 * Only the number in the address ties the written link to this element. When its words become
 * "*c*" before the same address, the case still expects data-docref around the new em element.
 */
const LINK = '<a data-docref="3">b</a>';
const LINK_TEXT = '[b](#qv-wiki-3)';
/**
 * One item has a link and the other has none, so swapped items show whether elements move with
 * their words.
 */
const LIST = `<ul><li>a</li><li>${LINK}</li></ul>`;
/**
 * A stored tick is spelled checked="", while a box ticked by an edit is expected with a bare
 * checked. The spelling tells a kept box from a new one: "- [x] b" alone must give b the bare
 * form, not the box of a.
 */
const TICKS = '<ul><li><input type="checkbox" checked=""> a</li><li><input type="checkbox"> b</li></ul>';
/**
 * The u element around d does not show in the text, and "d e" must end up inside it as a whole.
 * Cases derive their results with replace, which changes the first match only, so the part they
 * look for has to come first in this string.
 */
const TABLE = '<table><tbody><tr><th>a</th><th>b</th></tr><tr><td>c</td><td><u>d</u></td></tr></tbody></table>';
const TABLE_TEXT = '| a | b |\n| --- | --- |\n| c | d |';

/**
 * All four are strings, so the compiler cannot notice two that are swapped. Their order is also
 * that of the four %j in the title.
 */
type Case = [stored: string, text: string, now: string, html: string];

// Vitest spreads each array over the four parameters of the body. A changed line may lose what an
// unchanged one keeps: with 3.5 turned into 4.5, the sup around 2 stays, but the link whose text
// is its own address is made anew and drops rel="x". When an edit splits a list, the number
// written for the second part decides its start: "2. b" after a paragraph gives start="2", "1. b"
// after a heading gives none.
test.each<Case>([
  // words
  [
    '<p><b>a<br>b</b> *.ts <i>1*2</i></p>',
    '**a**\n**b** *.ts *1*2*',
    '**a**\n**B** *.ts *1*2*',
    '<p><b>a<br></b><strong>B</strong> *.ts <i>1*2</i></p>',
  ],
  ['<p>caf&eacute; &amp;lt; a</p>', 'café &lt; a', 'café &lt; b', '<p>café &amp;lt; b</p>'],
  [
    `<p>Ask ${BO}, then ${LINK}.</p>`,
    `Ask @Bo Ray, then ${LINK_TEXT}.`,
    'Ask @Ann Lee, then [*c*](#qv-wiki-3), now.',
    `<p>Ask @Ann Lee, then <a data-docref="3"><em>c</em></a>, now.</p>`,
  ],
  [
    '<p style="color: red">a <s>b</s> c</p>',
    'a ~~b~~ c',
    '__a__ ~~b~~ __d__ c',
    '<p style="color: red"><strong>a</strong> <s>b</s> <strong>d</strong> c</p>',
  ],
  [
    '<p>3.5 m<sup>2</sup> <a href="https://e.test" rel="x">https://e.test</a></p>',
    '3.5 m2 [https://e.test](https://e.test)',
    '4.5 m2 [https://e.test](https://e.test)',
    '<p>4.5 m<sup>2</sup> <a href="https://e.test">https://e.test</a></p>',
  ],
  [`<p>Ask ${BO}.</p>`, 'Ask @Bo Ray.', 'まず@Bo Rayに聞く', `<p>まず${BO}に聞く</p>`],
  ['<p><code>a</code> <code>b</code> c</p>', '`a` `b` c', '`a` `b` d', '<p><code>a</code> <code>b</code> d</p>'],
  // what people have typed stays text
  [
    '<p>- a <u>b</u></p><p>https://e.test c</p>',
    '- a b\nhttps://e.test c',
    '- a b\nhttps://e.test d',
    '<p>- a <u>b</u></p><p>https://e.test d</p>',
  ],
  ['a<hr>b<p>c<br>d<br>e</p>', 'a\n\n---\nb\nc\nd\ne', 'a\n\n---\nb\nd\nc\ne', 'a<hr>b<p>d<br>c<br>e</p>'],
  // items
  ['<ul><li>a</li></ul>', '- a', '- a\n- [x] b', '<ul><li>a</li><li>[x] b</li></ul>'],
  [LIST, `- a\n- ${LINK_TEXT}`, `- ${LINK_TEXT}\n- a`, `<ul><li>${LINK}</li><li>a</li></ul>`],
  [
    TICKS,
    '- [x] a\n- [ ] b',
    '- c\n- [ ] b\n- [x] d\n- [x] a',
    `<ul><li><input type="checkbox"> c</li><li><input type="checkbox"> b</li><li><input type="checkbox" checked> d</li><li><input type="checkbox" checked=""> a</li></ul>`,
  ],
  [TICKS, '- [x] a\n- [ ] b', '- [x] b', '<ul><li><input type="checkbox" checked> b</li></ul>'],
  [
    `${LIST}<p>c</p>`,
    `- a\n- ${LINK_TEXT}\nc`,
    `- a\n- ${LINK_TEXT}\n  - d\nc`,
    `<ul><li>a</li><li>${LINK}<ul><li>d</li></ul></li></ul><p>c</p>`,
  ],
  [
    '<ol><li>a</li><li>b</li></ol>',
    '1. a\n2. b',
    '1. a\n\nc\n\n2. b',
    '<ol><li>a</li></ol><p>c</p><ol start="2"><li>b</li></ol>',
  ],
  [
    '<ol><li>a<ul><li>b</li></ul></li><li>c</li></ol>',
    '1. a\n   - b\n2. c',
    '- a\n  - b d\n- c',
    '<ul><li>a<ul><li>b d</li></ul></li><li>c</li></ul>',
  ],
  [
    `${TICKS}<h2>c</h2><ul><li>d</li></ul>`,
    '- [x] a\n- [ ] b\n## c\n- d',
    '- [x] a\n- [x] b\n- [ ] e',
    `<ul><li><input type="checkbox" checked=""> a</li><li><input type="checkbox" checked> b</li><li><input type="checkbox"> e</li></ul>`,
  ],
  ['<ol><li>a</li><li>b</li></ol>', '1. a\n2. b', '1. a\n## c\n1. b', '<ol><li>a</li></ol><h2>c</h2><ol><li>b</li></ol>'],
  [
    `<ul><li><input type="checkbox"> a<ul><li>b</li></ul></li></ul>`,
    '- [ ] a\n  - b',
    '- [ ] a\n  - b\n- [ ] c\n  - [x] d',
    `<ul><li><input type="checkbox"> a<ul><li>b</li></ul></li><li><input type="checkbox"> c<ul><li><input type="checkbox" checked> d</li></ul></li></ul>`,
  ],
  // rows
  [
    TABLE,
    TABLE_TEXT,
    '| A | B |\n| --- | --- |\n| c | d e |',
    TABLE.replace('>a<', '>A<').replace('>b<', '>B<').replace('</u>', ' e</u>'),
  ],
  [
    TABLE,
    TABLE_TEXT,
    `${TABLE_TEXT}\n| e \\| f | **g** |`,
    TABLE.replace('</tbody>', '<tr><td>e | f</td><td><strong>g</strong></td></tr></tbody>'),
  ],
  [
    TABLE,
    TABLE_TEXT,
    '| a | x | b |\n| --- | --- | --- |\n| c | y | d |',
    TABLE.replace('<th>b', '<th>x</th><th>b').replace('<td><u>', '<td>y</td><td><u>'),
  ],
  [
    '<table><tbody><tr><td>a</td><td><br></td></tr></tbody></table>',
    '| a |  |\n| --- | --- |',
    '| a | b |',
    '<table><tbody><tr><td>a</td><td>b</td></tr></tbody></table>',
  ],
  [TABLE, TABLE_TEXT, '| a |\n| --- |\n| c |', '<table><tbody><tr><th>a</th></tr><tr><td>c</td></tr></tbody></table>'],
  [
    `${TABLE}<p>e</p>${TABLE.replace('>c<', '>f<')}`,
    `${TABLE_TEXT}\ne\n${TABLE_TEXT.replace('c', 'f')}`,
    `${TABLE_TEXT}\n| f | d |`,
    TABLE.replace('</tbody>', '<tr><td>f</td><td><u>d</u></td></tr></tbody>'),
  ],
  // code
  ['<pre>a\n  b</pre>', '```\na\n  b\n```', '```js\na*b*c\n  b\n```', '<pre>a*b*c\n  b</pre>'],
  ['<p>a</p><pre>  b</pre>', 'a\n```\n  b\n```', 'a\n```\n    b\n```\n\n## c', '<p>a</p><pre>    b</pre><h2>c</h2>'],
  ['<p>a</p><p>b</p>', 'a\nb', '```npm test```\nb', '<p><code>npm test</code></p><p>b</p>'],
  // new lines and sections
  ['<p>a</p>', 'a', 'a\n1. b\n   ```\n   c\n   d\n   ```', '<p>a</p><ol><li><p>b</p><pre><code>c\nd\n</code></pre></li></ol>'],
  ['<details><summary>a</summary><p>b</p></details>', 'a\nb', '## a\nb', '<h2>a</h2><p>b</p>'],
  ['<p>a</p>', 'a', 'a\nRun `cat b.log | grep c`', '<p>a</p><p>Run <code>cat b.log | grep c</code></p>'],
  [`<p>a</p><p>${LINK}</p>`, `a\n${LINK_TEXT}`, `## a\n${LINK_TEXT}`, `<h2>a</h2><p>${LINK}</p>`],
  [
    `<h2>a</h2><div class="d"><p>${LINK}</p><p>c</p></div><h2>e</h2>`,
    `## a\n${LINK_TEXT}\nc\n## e`,
    `## e\n## a\n${LINK_TEXT}\nc`,
    `<h2>e</h2><h2>a</h2><div class="d"><p>${LINK}</p><p>c</p></div>`,
  ],
  ['<p>a <img alt="&gt;"></p><hr><p>b</p>', 'a\n\n---\nb', 'b', '<p><img alt="&gt;"></p><p>b</p>'],
  [
    '<p>a</p><blockquote><p>b</p></blockquote>',
    'a\nb',
    '> a\n\n> b c\n> d',
    '<blockquote><p>a</p></blockquote><blockquote><p>b c</p><p>d</p></blockquote>',
  ],
  [
    `${LIST}<p><img></p><p>c</p>`,
    `- a\n- ${LINK_TEXT}\nc`,
    `- a\nc\n- ${LINK_TEXT}`,
    `<ul><li>a</li></ul><p><img></p><p>c</p><ul><li>${LINK}</li></ul>`,
  ],
  [
    '<p>a</p>',
    'a',
    'a\n\n- [x] b\n  - ~~c~~\n\n| d |\n| --- |\n| https://e.test |\n\n> f\n> g',
    '<p>a</p><ul><li>[x] b<ul><li><del>c</del></li></ul></li></ul><table><thead><tr><th>d</th></tr></thead><tbody><tr><td><a href="https://e.test">https://e.test</a></td></tr></tbody></table><blockquote><p>f<br>g</p></blockquote>',
  ],
])('%j reads as %j, and with %j becomes %j', (stored, text, now, html) => {
  // Guards the case itself. The edit only makes sense against what the stored HTML really reads
  // as, and a failure here ends the body before the rewriting.
  expect(htmlToMarkdown(stored)).toBe(text);
  // The old text is not passed on, since rewriteHtml derives it from the stored HTML. One changed
  // word has the whole string written anew: the entity in "caf&eacute;" comes back as a letter,
  // though only the a beside it became b.
  expect(rewriteHtml(stored, now, gfmToHtml)).toBe(html);
});

test('a page of the wiki shows new tables as all its pages do', () => {
  // Only the converter differs from the cases above. What it makes of the two table lines, a
  // paragraph with a break, is expected as it is, after the untouched old paragraph.
  expect(rewriteHtml('<p>a</p>', 'a\n\n| d |\n| --- |', markdownToHtml)).toBe('<p>a</p><p>| d |<br>| --- |</p>');
});

test('200,000 characters are corrected within seconds, however many lines are new, sorted or different', () => {
  // A row has about 310 characters, so 500 of them make some 155,000. The number keeps the rows
  // distinct, while their sixty equal words make them much alike.
  const rows = Array.from({ length: 500 }, (_, nth) => `| ${nth} | ${'word '.repeat(60)} |`);
  const stored = gfmToHtml(['| a | b |', '| --- | --- |', ...rows].join('\n'));
  const before = process.cpuUsage(); // unlike the clock, it does not count the work of other processes
  // Four demanding inputs: the rows upside down, the rows followed by 500 near copies with one
  // more bar, rows in which only the number stays, and a single line of 100,000 words that are not
  // in the table. The results are dropped, as only the time counts.
  for (const now of [
    rows.toReversed(),
    [...rows, ...rows.map(row => `${row}|`)],
    rows.map(row => row.replaceAll('word', 'other')),
    ['x '.repeat(100_000)],
  ])
    rewriteHtml(stored, now.join('\n'), gfmToHtml);
  // Given an earlier reading, cpuUsage returns the difference, so building the stored table is not
  // counted. The limit is ten seconds for the four rewritings together.
  expect(process.cpuUsage(before).user).toBeLessThan(10_000_000); // microseconds
});
