/*
 * Checks that a page survives being read as Markdown and written back, edited or not. A case goes
 * through three steps: the stored HTML must read as the given text, that text unedited must give
 * back the stored HTML, and the edited text must give the expected HTML. Many constants and
 * helpers come in pairs, one for the HTML and one for the Markdown it reads as, so a case can be
 * put together on both sides from the same parts. The Markdown passes through writtenHtml before
 * rewritePage gets it.
 */
import { expect, test } from 'vitest';
import { htmlToMarkdown } from './page-markdown.js';
import { rewritePage } from './rewrite-page.js';
import { writtenHtml } from './written-html.js';

const BO = '<span class="wkd-mention user" data-user="8">@Bo Ray</span>';
const BO_TEXT = '[@Bo Ray](#qv-person-8)';
const LINK = '<a data-docref="3">b</a>';
/**
 * The address leads back to data-docref, so new words in the brackets still stand in the stored
 * link: with "*c*" there, an em element is expected inside it.
 */
const LINK_TEXT = '[b](#qv-wiki-3)';
/**
 * Used where items swap places and where one gets a list below it. In the second case "c" follows
 * "  - d" without a blank line, and must still come back as the paragraph after the list, not as
 * more words of d.
 */
const LIST = `<ul><li>a</li><li>${LINK}</li></ul>`;
/**
 * Stands in table cells, where it leaves no trace in the text: the row "| c | |" has a ticked box
 * in both cells. Changing c to "c d" has to keep them, and a new row below gets boxes too, but
 * unticked.
 */
const TICK = '<input type="checkbox" checked="">';
/**
 * The empty value in checked="" marks a stored box, for a newly ticked one is expected without it.
 * If an edit drops the marks, as in "- a", the boxes go but the space behind them stays, so that
 * item is expected to begin with a space.
 */
const TICKS = '<ul><li><input type="checkbox" checked=""> a</li><li><input type="checkbox"> b</li></ul>';
/**
 * The colour belongs to the cell, not to its words, and does not show in the text. A row added
 * below takes it over for its second cell. A column put in between leaves it with d, while the new
 * y has none.
 */
const TABLE = '<table><tbody><tr><th>a</th><th>b</th></tr><tr><td>c</td><td style="color: red">d</td></tr></tbody></table>';
const TABLE_TEXT = '| a | b |\n| --- | --- |\n| c | d |';
/**
 * Plain td cells, though a Markdown table shows its first row as a heading. The expected results
 * keep td, so being read as a heading must not turn the cells into th.
 */
const HEAD = '<tr><td>a</td><td>b</td></tr>';
const HEAD_TEXT = '| a | b |\n| --- | --- |';
const WIDE_HEAD = '<tr><td>a</td><td>b</td><td>c</td></tr>';
/**
 * A merged cell is written once for the columns it covers, but again in each row: with colspan 2
 * and rowspan 2, e appears in "| d | e |" and in "| f | e |". If g is put before e in the first
 * row, the merge breaks up: there e shrinks to colspan 1, below it keeps 2, and both have rowspan
 * 1. Under the narrow heading, a colspan of 2 likewise becomes 1, to fit two columns.
 */
const WIDE_HEAD_TEXT = '| a | b | c |\n| --- | --- | --- |';
/**
 * Only the alt text and the address show in the Markdown. Moved behind a new word, the picture
 * must bring its width along.
 */
const MAP = '<img src="/files/7" alt="Map" width="9">';
/**
 * Has no words, so a picture without alt text stands for it in the Markdown. The case spells out
 * the address, so reading has to give the same one for the same drawing. Moved below the heading,
 * it must come back as the div itself, outside of any paragraph.
 */
const DRAWING = '<div class="wkd-mermaid" data-src="a"></div>';

/**
 * What is in "more" goes straight into the opening tag and so needs a space in front, as in '
 * open'. Neither title nor html is escaped here, so cases pass entities and elements just as they
 * are stored.
 */
const fold = (title: string, html: string, more = '') => `<details${more}><summary>${title}</summary>${html}</details>`;
/**
 * Takes no attributes, because they do not show in the text. After an edit, a section gets them
 * back by what is left of it: "1. a" finds the stored a with its data-open="0", and "New" around
 * the old b keeps class="d".
 */
const foldText = (title: string, text: string) => `<details>\n<summary>${title}</summary>\n\n${text}\n</details>`;
/**
 * Unlike in fold, "more" lands inside the class, so ' active' gives "wkd-tab active". The title
 * stands in an attribute and needs its quotes as entities.
 */
const tab = (title: string, html: string, more = '') => `<div class="wkd-tab${more}" data-title="${title}">${html}</div>`;
/**
 * A title has the same entities here as in the HTML. The one stored as "&amp;lt; &quot;" must come
 * back unchanged when only the text of its tab is edited.
 */
const tabText = (title: string, text: string) => `<tab title="${title}">\n${text}\n</tab>`;
/**
 * The bar of buttons is passed as one more string. It does not show in the Markdown, and is
 * expected as it was stored even after one tab is added and another removed.
 */
const tabs = (...inside: string[]) => `<div class="wkd-tabs">${inside.join('')}</div>`;
const tabsText = (...inside: string[]) => `<tabs>\n${inside.join('\n\n')}\n</tabs>`;

/**
 * The second entry must be the exact reading, not just an equivalent text, since it is both
 * compared and written back.
 */
type Case = [stored: string, text: string, now: string, html: string];

// In the rowspan case, equal cells stay merged only while their run is unbroken: a c over three
// rows, edited to c, c, h, c, gives rowspan 2, then 1 for h and 1 for the last c. Containers
// follow their content: when c, b and d are left of two panels, b comes back in the panel of c,
// although the first panel had a b as well. Typed text that looks like a mark is escaped: "3. Mai"
// reads with a backslash, and "5. Mai" without one becomes a list that starts at 5.
test.each<Case>([
  // words
  [
    '<p><b>a<br>b</b> *.ts <i>1*2</i></p>',
    '**a\nb** \\*.ts *1\\*2*',
    '**a\nB** \\*.ts *1\\*2*',
    '<p><b>a<br>B</b> *.ts <i>1*2</i></p>',
  ],
  ['<p>caf&eacute; &amp;lt; R&D a</p>', 'café \\&lt; R&D a', 'café \\&lt; R&D b', '<p>café &amp;lt; R&amp;D b</p>'],
  [
    `<p>Ask ${BO}, then ${LINK}.</p>`,
    `Ask ${BO_TEXT}, then ${LINK_TEXT}.`,
    'Ask [@Ann Lee](#qv-person-8), then [*c*](#qv-wiki-3), now.',
    `<p>Ask @Ann Lee, then <a data-docref="3"><em>c</em></a>, now.</p>`,
  ],
  [`<p>Ask ${BO}.</p>`, `Ask ${BO_TEXT}.`, 'まず@Bo Rayに聞く', `<p>まず${BO}に聞く</p>`],
  [
    '<p style="color: red">a <s>b</s> c</p>',
    'a ~~b~~ c',
    '__a__ ~~b~~ __d__ c',
    '<p style="color: red"><strong>a</strong> <s>b</s> <strong>d</strong> c</p>',
  ],
  [
    '<p>3.5 m<sup>2</sup> <a href="https://e.test/a_b" rel="x">https://e.test/a_b</a></p>',
    '3.5 m<sup>2</sup> https://e.test/a_b',
    '4.5 m<sup>2</sup> https://e.test/a_c',
    '<p>4.5 m<sup>2</sup> <a href="https://e.test/a_c">https://e.test/a_c</a></p>',
  ],
  [
    '<p><a href="tel:7" rel="x">a</a> <a href="file:///b">b</a> <span>c</span></p>',
    '[a](tel:7) [b](file:///b) c',
    '[a](tel:7) [b](file:///b) <u>c</u> <kbd>d</kbd>',
    '<p><a href="tel:7" rel="x">a</a> <a href="file:///b">b</a> <span><u>c</u></span> <kbd>d</kbd></p>',
  ],
  [
    '<p>打开<a href="https://e.test/a">https://e.test/a</a>，<a href="https://e.test/b">https://e.test…</a></p>',
    '打开https://e.test/a，[https://e.test…](https://e.test/b)',
    '请打开https://e.test/a，[https://e.test…](https://e.test/b) `Größe@2x` jörg@e.test',
    '<p>请打开<a href="https://e.test/a">https://e.test/a</a>，<a href="https://e.test/b">https://e.test…</a> <code>Größe@2x</code> jörg@e.test</p>',
  ],
  ['<p><code>a</code> <code>b</code> c</p>', '`a` `b` c', '`a` `b` d', '<p><code>a</code> <code>b</code> d</p>'],
  ['<p><b>注意：</b>请看</p>', '**注意：**请看', '**注意：**请看这', '<p><b>注意：</b>请看这</p>'],
  ['<p>a <code>b-c</code></p>', 'a `b-c`', 'a `b-c-d`', '<p>a <code>b-c-d</code></p>'],
  ['<p><b>a:</b><i>b</i></p><p>c</p>', '**a:***b*\n\nc', '**a:***b*\n\nd', '<p><b>a:</b><i>b</i></p><p>d</p>'],
  [
    '<p>a <ruby>漢<rt>b</rt></ruby> <x-name>c</x-name></p>',
    'a 漢b c',
    'a 漢b c\n\nd\n\ne',
    '<p>a <ruby>漢<rt>b</rt></ruby> <x-name>c</x-name></p><p>d</p><p>e</p>',
  ],
  ['<p>· <span style="color: red">a b</span></p>', '· a b', '· a b c', '<p>· <span style="color: red">a b c</span></p>'],
  // what people have typed stays text
  [
    '<p>- a <i>b</i></p><p>* c<br>1) d<br>_____</p><p>https://e.test e</p>',
    '\\- a *b*\n\n\\* c\n1\\) d\n\\____\\_\n\nhttps://e.test e',
    '\\- a *b*\n\n\\* c\n1\\) d\n\\____\\_\n\nhttps://e.test f',
    '<p>- a <i>b</i></p><p>* c<br>1) d<br>_____</p><p>https://e.test f</p>',
  ],
  ['<p>```</p><p>a</p>', '\\`\\`\\`\n\na', '\\`\\`\\`\n\nb', '<p>```</p><p>b</p>'],
  ['<p>3. Mai</p><p>a</p>', '3\\. Mai\n\na', '5. Mai\n\na', '<ol start="5"><li>Mai</li></ol><p>a</p>'],
  ['a<hr>b<p>c<br>d<br>e</p>', 'a\n\n---\n\nb\n\nc\nd\ne', 'a\n\n---\n\nb\n\nd\nc\ne', 'a<hr>b<p>d<br>c<br>e</p>'],
  // items
  ['<ul><li>a</li></ul>', '- a', '- a\n- [x] b\n- [Owner]: Ann', '<ul><li>a</li><li>[x] b</li><li>[Owner]: Ann</li></ul>'],
  [LIST, `- a\n- ${LINK_TEXT}`, `- ${LINK_TEXT}\n- a`, `<ul><li>${LINK}</li><li>a</li></ul>`],
  [
    TICKS,
    '- [x] a\n- [ ] b',
    '- c\n- [ ] b\n- [x] d\n- [x] a',
    `<ul><li><input type="checkbox"> c</li><li><input type="checkbox"> b</li><li><input type="checkbox" checked> d</li><li><input type="checkbox" checked=""> a</li></ul>`,
  ],
  [TICKS, '- [x] a\n- [ ] b', '- [x] b', '<ul><li><input type="checkbox" checked> b</li></ul>'],
  [TICKS, '- [x] a\n- [ ] b', '- a\n- b\n- c', '<ul><li> a</li><li> b</li><li>c</li></ul>'],
  [
    `${LIST}<p>c</p>`,
    `- a\n- ${LINK_TEXT}\n\nc`,
    `- a\n- ${LINK_TEXT}\n  - d\nc`,
    `<ul><li>a</li><li>${LINK}<ul><li>d</li></ul></li></ul><p>c</p>`,
  ],
  ['<ol><li>a</li><li>b</li></ol>', '1. a\n2. b', '1. a\n\nc\n2. b', '<ol><li>a</li></ol><p>c</p><ol start="2"><li>b</li></ol>'],
  [
    '<ol><li>a<ul><li>b</li></ul></li><li>c</li></ol>',
    '1. a\n   - b\n2. c',
    '- a\n  - b d\n- c',
    '<ul><li>a<ul><li>b d</li></ul></li><li>c</li></ul>',
  ],
  ['<UL><LI>a</LI><LI>b</LI></UL>', '- a\n- b', '1. a\n2. b', '<ol><li>a</li><li>b</li></ol>'],
  [
    `${TICKS}<h2>c</h2><ul><li>d</li></ul>`,
    '- [x] a\n- [ ] b\n\n## c\n\n- d',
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
  [
    '<ul><li>a</li><li>b</li></ul><ul class="checks"><li>c</li><li>d</li></ul>',
    '- a\n- b\n\n* c\n* d',
    '- a\n- b\n\n- c\n- d e',
    '<ul><li>a</li><li>b</li></ul><ul class="checks"><li>c</li><li>d e</li></ul>',
  ],
  // rows
  [
    TABLE,
    TABLE_TEXT,
    '| A | B |\n| --- | --- |\n| c | d e |',
    TABLE.replace('>a<', '>A<').replace('>b<', '>B<').replace('>d<', '>d e<'),
  ],
  [
    TABLE,
    TABLE_TEXT,
    `${TABLE_TEXT}\n| e \\| f | **g** |`,
    TABLE.replace('</tbody>', '<tr><td>e | f</td><td style="color: red"><strong>g</strong></td></tr></tbody>'),
  ],
  [
    TABLE,
    TABLE_TEXT,
    '| a | x | b |\n| --- | --- | --- |\n| c | y | d |',
    TABLE.replace('<th>b', '<th>x</th><th>b').replace('<td style', '<td>y</td><td style'),
  ],
  [
    '<table><tbody><tr><td>a</td><td><br></td></tr></tbody></table>',
    '| a | |\n| --- | --- |',
    '| a | > 5. b |\n| --- | --- |',
    '<table><tbody><tr><td>a</td><td>&gt; 5. b</td></tr></tbody></table>',
  ],
  [TABLE, TABLE_TEXT, '| a |\n| --- |\n| c |', '<table><tbody><tr><th>a</th></tr><tr><td>c</td></tr></tbody></table>'],
  [
    `${TABLE}<p>e</p>${TABLE.replace('>c<', '>f<')}`,
    `${TABLE_TEXT}\n\ne\n\n${TABLE_TEXT.replace('c', 'f')}`,
    `${TABLE_TEXT}\n| f | d |`,
    TABLE.replace('</tbody>', '<tr><td>f</td><td style="color: red">d</td></tr></tbody>'),
  ],
  [
    `<table><tbody>${HEAD}<tr><td>${TICK} c</td><td>${TICK}</td></tr></tbody></table>`,
    `${HEAD_TEXT}\n| c | |`,
    `${HEAD_TEXT}\n| c d | |\n| e | |`,
    `<table><tbody>${HEAD}<tr><td>${TICK} c d</td><td>${TICK}</td></tr><tr><td><input type="checkbox"> e</td><td><input type="checkbox"></td></tr></tbody></table>`,
  ],
  [
    `<table><tbody><tr><td>a</td><td>${TICK}</td><td><input type="checkbox"></td><td>b</td></tr></tbody></table>`,
    '| a | | | b |\n| --- | --- | --- | --- |',
    '| a | | | c |\n| --- | --- | --- | --- |',
    `<table><tbody><tr><td>a</td><td>${TICK}</td><td><input type="checkbox"></td><td>c</td></tr></tbody></table>`,
  ],
  [
    `<table><tbody>${HEAD}<tr><td rowspan="3">c</td><td>d</td></tr><tr><td>e</td></tr><tr><td>f</td></tr></tbody></table>`,
    `${HEAD_TEXT}\n| c | d |\n| c | e |\n| c | f |`,
    `${HEAD_TEXT}\n| c | f |\n| c | g |\n| h | e |\n| c | i |`,
    `<table><tbody>${HEAD}<tr><td rowspan="2">c</td><td>f</td></tr><tr><td>g</td></tr><tr><td rowspan="1">h</td><td>e</td></tr><tr><td rowspan="1">c</td><td>i</td></tr></tbody></table>`,
  ],
  [
    `<table><tbody>${HEAD}<tr><td>c</td><td><ul><li>d</li><li>e</li></ul></td></tr></tbody></table>`,
    `${HEAD_TEXT}\n| c | - d<br>- e |`,
    `${HEAD_TEXT}\n| c | - d<br>- f<br>- e |`,
    `<table><tbody>${HEAD}<tr><td>c</td><td>- d<br>- f<br>- e</td></tr></tbody></table>`,
  ],
  [
    `<table class="d"><caption>c</caption><tbody>${HEAD}</tbody></table><p>e</p>`,
    `c\n\n${HEAD_TEXT}\n\ne`,
    `c\n\ne\n\n${HEAD_TEXT}`,
    `<p>c</p><p>e</p><table class="d"><tbody>${HEAD}</tbody></table>`,
  ],
  [
    '<p>a</p>',
    'a',
    'a\n| `b | c` | d |\n| --- | --- |\n| e | f | g |\nh',
    '<p>a</p><table><thead><tr><th><code>b | c</code></th><th>d</th></tr></thead><tbody><tr><td>e</td><td>f</td><td>g</td></tr></tbody></table><p>h</p>',
  ],
  [
    '<table><tbody><tr><th>a b</th><td>c</td><td><ul><li>d</li><li>e</li></ul></td></tr></tbody></table>',
    '| a b | c | - d<br>- e |\n| --- | --- | --- |',
    '| a c | b | - d<br>- f |\n| --- | --- | --- |',
    '<table><tbody><tr><th>a c</th><td>b</td><td><ul><li>d</li><li>f</li></ul></td></tr></tbody></table>',
  ],
  [
    '<ol><li>a</li><div><p>b</p><p>c</p></div></ol>',
    '1. a\n\n   b\n\n   c',
    '1. a\n\n   b\n\n   c d',
    '<ol><li>a</li><div><p>b</p><p>c d</p></div></ol>',
  ],
  [
    '<table><tbody><tr><td>a</td><td>b</td></tr><tr><td colspan="2">c</td></tr></tbody></table><p>d</p>',
    '| a | b |\n| --- | --- |\n| c |\n\nd',
    '| a | b |\n| --- | --- |\n| c | |\n\ne',
    '<table><tbody><tr><td>a</td><td>b</td></tr><tr><td colspan="2">c</td></tr></tbody></table><p>e</p>',
  ],
  [
    `<table><tbody>${WIDE_HEAD}<tr><td>d</td><td colspan="2" rowspan="2">e</td></tr><tr><td>f</td></tr></tbody></table>`,
    `${WIDE_HEAD_TEXT}\n| d | e |\n| f | e |`,
    `${WIDE_HEAD_TEXT}\n| d | g | e |\n| f | e | |`,
    `<table><tbody>${WIDE_HEAD}<tr><td>d</td><td>g</td><td colspan="1" rowspan="1">e</td></tr><tr><td>f</td><td colspan="2" rowspan="1">e</td></tr></tbody></table>`,
  ],
  [
    `<table><tbody>${WIDE_HEAD}<tr><td>d</td><td colspan="2">e</td></tr></tbody></table>`,
    `${WIDE_HEAD_TEXT}\n| d | e |`,
    `${HEAD_TEXT}\n| d | e |`,
    `<table><tbody>${HEAD}<tr><td>d</td><td colspan="1">e</td></tr></tbody></table>`,
  ],
  [
    '<p>a</p>',
    'a',
    `**a**\n${'-'.repeat(120)}\n\nb | c\n--- | ---\nd | e`,
    '<p><strong>a</strong></p><hr><table><thead><tr><th>b</th><th>c</th></tr></thead><tbody><tr><td>d</td><td>e</td></tr></tbody></table>',
  ],
  // code
  ['<pre>a\n  b</pre>', '```\na\n  b\n```', '```js\na*b*c\n  b\n```', '<pre>a*b*c\n  b</pre>'],
  ['<p>a</p><pre>  b</pre>', 'a\n\n```\n  b\n```', 'a\n```\n    b\n```\n## c', '<p>a</p><pre>    b</pre><h2>c</h2>'],
  ['<pre>a\n```\nb</pre>', '````\na\n```\nb\n````', '````\na\n```\nc\n````', '<pre>a\n```\nc</pre>'],
  ['<p>a</p><p>b</p>', 'a\n\nb', '```npm test```\n\nb', '<p><code>npm test</code></p><p>b</p>'],
  // new lines and sections
  ['<p></p>', '', 'Hi **x**', '<p></p><p>Hi <strong>x</strong></p>'],
  ['<p>a</p><menu><li>b</li></menu><li>c</li>', 'a\n\n- b\n\nc', 'd\n\n- b\n\nc', '<p>d</p><menu><li>b</li></menu><li>c</li>'],
  [
    '<blockquote><p>a</p><blockquote><p>b</p><p>c</p></blockquote></blockquote>',
    '> a\n>\n> > b\n> >\n> > c',
    '> a\n>\n> > b\n> >\n> > d',
    '<blockquote><p>a</p><blockquote><p>b</p><p>d</p></blockquote></blockquote>',
  ],
  ['<p>a</p>', 'a', 'a\n1. b\n  ```\n  c\n  d\n  ```', '<p>a</p><ol><li>b<pre><code>c\nd\n</code></pre></li></ol>'],
  ['<p>a</p>', 'a', '- d\n  - ```\n    b\n    c\n    ```', '<ul><li>d<ul><li><pre><code>b\nc\n</code></pre></li></ul></li></ul>'],
  [`<p>a</p><p>${LINK}</p>`, `a\n\n${LINK_TEXT}`, `## a\n${LINK_TEXT}`, `<h2>a</h2><p>${LINK}</p>`],
  [
    `<h2>a</h2><div class="d"><p>${LINK}</p><p>c</p></div><h2>e</h2>`,
    `## a\n\n${LINK_TEXT}\n\nc\n\n## e`,
    `## e\n\n## a\n\n${LINK_TEXT}\n\nc`,
    `<h2>e</h2><h2>a</h2><div class="d"><p>${LINK}</p><p>c</p></div>`,
  ],
  [
    '<p>a</p><p>b</p><div class="d"><p>c</p></div>',
    'a\n\nb\n\nc',
    'c\n\na\n\nb',
    '<div class="d"><p>c</p></div><p>a</p><p>b</p>',
  ],
  [
    '<p>a</p><blockquote><p>b</p></blockquote>',
    'a\n\n> b',
    '> a\n\n> b c\n> d',
    '<blockquote><p>a</p></blockquote><blockquote><p>b c<br>d</p></blockquote>',
  ],
  [
    '<p>a</p>',
    'a',
    'a\n\n- [x] b\n  - ~~c~~\n\n| d |\n| --- |\n| https://e.test |\n\n> f\n> g\nh <div>',
    '<p>a</p><ul><li>[x] b<ul><li><del>c</del></li></ul></li></ul><table><thead><tr><th>d</th></tr></thead><tbody><tr><td><a href="https://e.test">https://e.test</a></td></tr></tbody></table><blockquote><p>f<br>g</p></blockquote><p>h &lt;div&gt;</p>',
  ],
  [
    '<div class="wkd-panel"><p>a. b.</p></div><p>c</p><div class="wkd-panel"><p>d</p></div>',
    'a. b.\n\nc\n\nd',
    'a.\n\nb.\n\nc\n\n- e\n- f',
    '<div class="wkd-panel"><p>a.</p><p>b.</p></div><p>c</p><div class="wkd-panel"><ul><li>e</li><li>f</li></ul></div>',
  ],
  [
    '<div class="wkd-panel"><p>a</p><p>b</p></div><div class="wkd-panel warn"><p>c</p><p>b</p></div><p>d</p>',
    'a\n\nb\n\nc\n\nb\n\nd',
    'c\n\nb\n\nd',
    '<div class="wkd-panel warn"><p>c</p><p>b</p></div><p>d</p>',
  ],
  // tabs and collapsed sections
  [
    fold('b', '<p>d</p>') + fold('a', 'd', ' data-open="0"') + fold('c', '<p>d</p>', ' open'),
    ['b', 'a', 'c'].map(title => foldText(title, 'd')).join('\n\n'),
    '<details><summary>1. a</summary>d</details>\n<details open>\n<summary>\n2. b\n</summary>\nd\n</details></details>\n<details><summary>3. c\n\nd\n</details>\ne',
    `${fold('1. a', 'd', ' data-open="0"') + fold('2. b', '<p>d</p>') + fold('3. c', '<p>d</p>', ' open')}<p>e</p>`,
  ],
  [
    tabs('<div class="wkd-tabbar"><button>a</button></div>', tab('a', '<pre data-lang="sh">b</pre>', ' active'), tab('c', '')),
    tabsText(tabText('a', '```\nb\n```'), tabText('c', '')),
    tabsText(tabText('R&D &quot;1&quot;', 'd'), tabText('a', '```\nb\ne\n```')),
    tabs(
      '<div class="wkd-tabbar"><button>a</button></div>',
      tab('R&D &quot;1&quot;', '<p>d</p>'),
      tab('a', '<pre data-lang="sh">b\ne</pre>', ' active'),
    ),
  ],
  [
    fold('&lt;details open&gt; in <i>a</i>', '<p>b</p>', ' class="d"') + fold('e', '<p>f</p>'),
    `${foldText('\\<details open\\> in *a*', 'b')}\n\n${foldText('e', 'f')}`,
    `${foldText('e', 'f')}\n\n${foldText('New', 'b')}`,
    fold('e', '<p>f</p>') + fold('New', '<p>b</p>', ' class="d"'),
  ],
  [
    tabs(tab('&amp;lt; &quot;', '<p>a</p>')),
    tabsText(tabText('&amp;lt; &quot;', 'a')),
    tabsText(tabText('&amp;lt; &quot;', 'b')),
    tabs(tab('&amp;lt; &quot;', '<p>b</p>')),
  ],
  // pictures and drawings
  [
    `<p>a</p><p>${MAP}</p>${DRAWING}<h2>b</h2>`,
    'a\n\n![Map](/files/7)\n\n![](#qv-div-615490)\n\n## b',
    '## b\n\n![](#qv-div-615490)\n\nc ![Map](/files/7)',
    `<h2>b</h2>${DRAWING}<p>c ${MAP}</p>`,
  ],
])('%j reads as %j, and with %j becomes %j', (stored, text, now, html) => {
  // Compared to the character, with blank lines and backslashes. The steps below build on it: if
  // the reading differed, they would test a text that the page does not give.
  expect(htmlToMarkdown(stored)).toBe(text);
  // Writing back an unedited text must leave no trace, however odd the stored HTML is: upper-case
  // UL, an entity such as "&eacute;", an empty paragraph or an li outside of a list come back
  // untouched. A failure here points to the round trip itself, apart from any edit.
  expect(rewritePage(stored, writtenHtml(text))).toBe(stored);
  // Once a word differs, the others may change their spelling but not their meaning: "R&D" is
  // expected as "R&amp;D", and the entity in "caf&eacute;" as a letter. What the Markdown does not
  // show, such as the data-lang of edited code, has to be in the result as well.
  expect(rewritePage(stored, writtenHtml(now))).toBe(html);
});
