// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { looksTheSame, openText, pastedHtml } from '../fields/editable-html.js';
import { sanitizeHtml } from './sanitize-html.js';

/**
 * The order in which both are added to a link without them. A link that already has a `target`
 * keeps that attribute's place, so its case below is written out in full.
 */
const LINK = 'rel="noopener noreferrer" target="_blank"';

// Elements that are not kept go in two ways: `h5`, `font` and `svg` leave their content behind,
// while `script`, `style`, `form` and `template` take it with them. An invalid `rowspan` is
// dropped, but the valid `colspan` beside it stays.
test.each([
  [null, ''],
  ['a < b', 'a &lt; b'],
  ['<p onclick="x()" style="color:red" class="a">Hi</p>', '<p>Hi</p>'],
  ['<h5>Five</h5><font color="red">red <b>bold</b></font>', 'Fivered <b>bold</b>'],
  ['one<script>two()</script><style>p{}</style><form>three<p>four</p></form><!-- five -->six', 'onesix'],
  ['<img src="x" onerror="x()"><input value="y"><p>text</p>', '<p>text</p>'],
  ['<a title="t" onclick="x()">no address</a>', `<a title="t" ${LINK}>no address</a>`],
  ['<a href="/tasks#1" target="_top">relative</a>', '<a href="/tasks#1" target="_blank" rel="noopener noreferrer">relative</a>'],
  ['<p><s class="a">No</s> <del>longer</del> <strike>so</strike></p>', '<p><s>No</s> <del>longer</del> <strike>so</strike></p>'],
  [
    '<table><tr><td onclick="x()" colspan="2" rowspan="x">1</td></tr></table>',
    '<table><tbody><tr><td colspan="2">1</td></tr></tbody></table>',
  ],
  ['<svg><a href="javascript:x()"><text>drawn</text></a></svg>', `<a ${LINK}>drawn</a>`],
  ['<template><img src=x></template><p><b>open', '<p><b>open</b></p>'],
])('%s', (html, clean) => {
  expect(sanitizeHtml(html)).toBe(clean);
  // Cleaning twice must change nothing more, for example not escape `&lt;` again.
  expect(sanitizeHtml(clean)).toBe(clean);
});

// A walk that called itself for each of the 5000 levels could overflow the stack.
test('a text can be cleaned however deep it is nested', () => {
  expect(sanitizeHtml(`${'<font>'.repeat(5000)}<b>deep`)).toBe('<b>deep</b>');
});

// A browser ignores case, leading blanks and control characters, and tabs or line breaks anywhere
// in an address, so the sixth case is still `javascript:`. In `a b:c` the colon follows a blank
// and thus ends no scheme, which makes the address relative.
test.each([
  ['https://x.example/a?b=c:d', true],
  ['MAILTO:ann@x.example', true],
  ['#part', true],
  ['a b:c', true],
  ['javascript:x()', false],
  [' \n\u0001jAvA\tscr\nipt:x()', false],
  ['\u00a0javascript:x()', false],
  ['data:text/html,x', false],
  ['file:///etc/passwd', false],
])('the link %j stays: %s', (href, stays) => {
  // Set through the DOM, so that `outerHTML` does the escaping and the control characters arrive
  // as they are.
  const link = document.createElement('a');
  link.setAttribute('href', href);
  const clean = sanitizeHtml(link.outerHTML);
  expect(clean.includes('href')).toBe(stays);
});

// Only the `key` in a picture's address may differ. A tick or a strikethrough carries meaning and
// counts as a change.
test.each([
  ['<img src="/files/7?key=1" alt="Map">', '<img src="/files/7?key=2" alt="Map">', true],
  ['<input type="checkbox"> Call Bo', '<input type="checkbox" checked> Call Bo', false],
  ['<p>Call Bo</p>', '<p><s>Call Bo</s></p>', false],
])('%s looks the same as %s: %s', (one, other, same) => expect(looksTheSame(one, other)).toBe(same));

// A path follows its link's text unless it equals that text or starts with `#`. `%E4` alone is not
// valid UTF-8, so it stays encoded. The fence ends the first list, and the second keeps its number
// through `start`. The line of 30,000 characters is over the limit for Markdown, so each line
// becomes a paragraph with its tags escaped.
test.each([
  [
    '## Steps\n1. a\n   - b\n\n```sh\nif\n  c\n```\n2. **d** e\nf',
    '<h2>Steps</h2><ol><li>a<ul><li>b</li></ul></li></ol><pre><code>if\n  c\n</code></pre><ol start="2"><li><strong>d</strong> e<br>f</li></ol>',
  ],
  ['- [x] a\n- [ ] b &amp; <div>', '<ul><li>[x] a</li><li>[ ] b &amp; &lt;div&gt;</li></ul>'],
  [
    '[a.ts](src/a.ts#L3), [b.ts](b.ts), [top](#top), [*Plan*](<file:///Pläne/a b.md>) [c](%E4.md) <https://e.test>',
    `<p>a.ts (src/a.ts#L3), b.ts, top, <em>Plan</em> (file:///Pläne/a b.md) c (%E4.md) <a href="https://e.test" ${LINK}>https://e.test</a></p>`,
  ],
  [
    '|a|b|\n|-|-|\n|1||',
    '<table><thead><tr><th>a</th><th>b</th></tr></thead><tbody><tr><td>1</td><td></td></tr></tbody></table>',
  ],
  [`${'x'.repeat(30_000)}\n<b>`, `<p>${'x'.repeat(30_000)}</p><p>&lt;b&gt;</p>`],
])('the editor opens the Markdown %j as it is shown', (stored, html) => {
  const area = document.createElement('div');
  openText(area, stored);
  // Drops the line breaks that rendering leaves between blocks, but not those within the code.
  expect(area.innerHTML.replace(/(?<=>)\n|\n(?=<\/?(?:ul|li))/g, '')).toBe(html);
});

test('pictures, ticks and mentions are kept when the text is edited, and go with what is copied into another text', () => {
  const picture = '<img src="/files/7" alt="Seat map" width="300">';
  const mention = '<span class="mention" data-user-id="8" style="color: blue">@Bo</span>';
  const tick = '<input type="checkbox" checked="">';
  const area = document.createElement('div');
  const stored = `<p onclick="x()">Before ${picture} ${mention}</p>\n<p class="note"><u style="a">As</u> it was</p> <ul><li>${tick} a</li></ul>`;
  const read = openText(area, stored);
  // While being edited, the picture, the mention and the tick are all `img` elements without an
  // address, labelled by their `alt`.
  expect(Array.from(area.querySelectorAll('img'), ({ alt, src }) => [alt, src])).toEqual([
    ['Seat map', ''],
    ['@Bo', ''],
    ['Ticked', ''],
  ]);
  // Without an edit the stored text comes back to the letter, even with its `onclick`.
  expect(read()).toBe(stored);
  area.querySelector('p')!.firstChild!.nodeValue = 'Now ';
  // Only the edited paragraph is cleaned. The second one, which was not touched, keeps its `class`
  // and `style`.
  expect(read()).toBe(stored.replace('Before', 'Now').replace(' onclick="x()"', ''));

  // Beside it, a picture from elsewhere, and boxes that another page or an earlier start of the app has made.
  const forged = '<img data-markup="<img src=x onerror=y()>" alt="Old">';
  const moved = pastedHtml(`<i>${area.innerHTML}</i><img src="https://x.example/b.png">${forged}`);
  area.innerHTML = moved;
  // Pasted content is cleaned as a whole, so `class` and `style` are gone here too. The app's own
  // boxes turn back into their markup, whereas the forged one leaves just its `alt` text, and the
  // picture from elsewhere leaves nothing.
  expect(read()).toBe(`<i><p>Now ${picture} ${mention}</p>\n<p><u>As</u> it was</p> <ul><li>${tick} a</li></ul></i>Old`);
});

const NB = '&nbsp;';
// Where the copied style preserves blanks, a line break becomes `<br>`, a run of blanks becomes
// `&nbsp;`, and a tab counts as four. Text outside such a style, inside `pre` or between table
// cells keeps its characters. Items laid out by flex get a `div` each, or they would run together
// on one line.
test.each([
  [
    '<div style="white-space: pre;"><div><span>if</span><span> (a)</span></div><div><span>\tb  +  c</span></div></div>',
    `<div><div>if (a)</div><div>${NB.repeat(4)}b${NB.repeat(2)}+${NB.repeat(2)}c</div></div>`,
  ],
  [
    '<span style="white-space: pre-wrap">Hi,\n  <b>two</b> lines</span> <i>and\n  one</i>',
    `Hi,<br>${NB.repeat(2)}<b>two</b> lines <i>and\n  one</i>`,
  ],
  ['<pre style="white-space: pre"><code>a\n\tb</code></pre>', '<pre><code>a\n\tb</code></pre>'],
  [
    '<table style="white-space: pre-wrap"><tbody><tr>\n  <td>1</td>\n</tr></tbody></table>',
    '<table><tbody><tr>\n  <td>1</td>\n</tr></tbody></table>',
  ],
  ['<b style="font-weight:normal;"><p>Plain <b>bold</b></p></b>', '<p>Plain <b>bold</b></p>'],
  ['<section>One</section><h5>Two</h5><dl><dt>Three</dt></dl>', '<div>One</div><div>Two</div><div>Three</div>'],
  [
    '<div style="display: flex"><a>One</a><a>Two</a></div>',
    `<div><div><a ${LINK}>One</a></div><div><a ${LINK}>Two</a></div></div>`,
  ],
])('%j keeps its lines and blanks when it is pasted', (copied, html) => {
  expect(pastedHtml(copied)).toBe(html);
});
