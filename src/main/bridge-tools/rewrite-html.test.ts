/*
 * Checks that HTML read as Markdown and written back loses nothing that the Markdown does not
 * show. The first test takes sample pages and tasks, writes each back unchanged, then with one
 * word altered or one list item added, and expects the rest of the HTML to stay the same. The
 * second goes from Markdown to HTML and back. The last is a table of single edits with the exact
 * HTML that each must give.
 */
import { expect, test } from 'vitest';
import { DESKTOP_BOOKS } from '../../../dev/server/data/sample-pages-desktop.js';
import { V4_BOOKS } from '../../../dev/server/data/sample-pages-v4.js';
import { SAMPLE_TASKS } from '../../../dev/server/data/sample-tasks.js';
import { htmlToMarkdown } from './html-to-markdown.js';
import { markdownToHtml } from './markdown.js';
import { rewriteHtml } from './rewrite-html.js';

const pages = [...DESKTOP_BOOKS, ...V4_BOOKS].flatMap(book => book.pages);
const tasks = [SAMPLE_TASKS.desktop, SAMPLE_TASKS.v4].flatMap(of => [...of[11], ...of[12]]);
/**
 * Entries without text are dropped, and the title is kept to name the test.
 */
const texts = [...pages, ...tasks].flatMap(({ title, text }) => (text ? [[title, text] as const] : []));
/**
 * Holds a numbered list inside a bulleted one, with bold text and a link whose data-docref the
 * Markdown does not show.
 */
const NESTED = '<ul><li>One<ol><li><b>Two</b>: <a data-docref="3">three</a></li><li>Four</li></ol></li></ul>';

test.each([...texts, ['Lists in lists', NESTED] as const])(
  '"%s" stays as it is when an agent writes it again, and all but the word that it corrects or the item that it adds',
  (_, html) => {
    const text = htmlToMarkdown(html);
    expect(rewriteHtml(html, text)).toBe(html);
    // A quote or ">" may be written as itself or as an entity and reads the same, so both sides
    // are brought to one form before they are compared.
    const plain = (written: string) => written.replaceAll('&quot;', '"').replaceAll('&gt;', '>');
    for (const { 0: word, index } of text.matchAll(/\w{3,}/g)) {
      const end = index + word.length;
      // The word grows at its end, so "Two" becomes "TwoXYZ" and taking XYZ out again must give
      // the old HTML.
      const now = `${text.slice(0, end)}XYZ${text.slice(end)}`;
      const corrected = rewriteHtml(html, now);
      expect(htmlToMarkdown(corrected)).toBe(now);
      expect(plain(corrected.replace('XYZ', ''))).toBe(plain(html));
    }
    for (const { 0: mark, index } of text.matchAll(/^- /gm)) {
      // Puts a new item before each existing one in turn, using the same mark.
      const longer = rewriteHtml(html, `${text.slice(0, index)}${mark}XYZ\n${text.slice(index)}`);
      // The new item may come with a checkbox, as in a list of tasks, so the pattern allows for
      // one.
      expect(longer.replace(/<li>(?:<input type="checkbox"> )?XYZ<\/li>/, '')).toBe(html);
      // Without this, a rewrite that ignored the new item would pass the check above.
      expect(longer).not.toBe(html);
    }
  },
);

test.each([
  '# A\n\n## *B*\n\na\nb\n\n- **c:** d\n- `e*f*` [g](https://h.test/?i&j)',
  '1. a\n\n```\n# <b>\n\n  *c*\n```\n\n2. **d [e](https://f.test) `g`**',
])('%j is read as it was written', text => expect(htmlToMarkdown(markdownToHtml(text))).toBe(text));

/**
 * Markdown shows this link as a plain "b", so the data-docref can survive an edit only if it is
 * taken from the stored HTML.
 */
const LINK = '<a data-docref="3">b</a>';
const LIST = `<ul><li>a</li><li>${LINK}</li></ul>`;

test.each<[stored: string, text: string, now: string, html: string]>([
  ['<p><b>a<br>b</b> *.ts <i>1*2</i></p>', 'a\nb *.ts 1*2', 'a\nB *.ts 1*2', '<p><b>a<br>B</b> *.ts <i>1*2</i></p>'],
  ['<p>*.ts, *.js</p>', '*.ts, *.js', '*.ts or *.js', '<p>*.ts or *.js</p>'],
  [`<p>a</p><p>${LINK}</p>`, 'a\nb', '## a\nb', `<h2>a</h2>\n<p>${LINK}</p>`],
  [`<p>a</p><p>${LINK}</p>`, 'a\nb', '```\na\nb\n```', '<pre><code>a\nb</code></pre>'],
  [`<p>a</p><hr><p>${LINK}</p>`, 'a\nb', 'a\n\nc **d**\n\nb', `<p>a</p>\n<p>c <strong>d</strong></p>\n<hr><p>${LINK}</p>`],
  [`<div>${LIST}</div><p>c</p>`, '- a\n- b\n\nc', '- a\n- b', `<div>${LIST}</div>`],
  [LIST, '- a\n- b', '- a\n- b\n- c', `<ul><li>a</li><li>${LINK}</li><li>c</li></ul>`],
  [
    `<ul><li>a<ul><li>${LINK}</li><li>c</li></ul></li><li>d</li></ul>`,
    '- a\n- b\n- c\n\n- d',
    '- a\n- b\n\n- d',
    `<ul><li>a<ul><li>${LINK}</li></ul></li><li>d</li></ul>`,
  ],
  [
    `<ol><li>a:<pre><code>b</code></pre></li><li>${LINK}</li></ol><p>c</p>`,
    '1. a:\n```\nb\n```\n\n2. b\nc',
    '1. a:\n```\nb\n```\n\n2. b\n3. d\nc',
    `<ol><li>a:<pre><code>b</code></pre></li><li>${LINK}</li><li>d</li></ol><p>c</p>`,
  ],
  [
    `<ol><li>a<ul><li>${LINK}</li></ul></li><li>c</li></ol>`,
    '1. a\n- b\n\n2. c',
    '1. a\n- b\n\n2. **d**\n3. c',
    `<ol><li>a<ul><li>${LINK}</li></ul></li><li><strong>d</strong></li><li>c</li></ol>`,
  ],
  [LIST, '- a\n- b', '- b', `<ul><li>${LINK}</li></ul>`],
  ['<p>a</p><p>- b</p>', 'a\n- b', 'a\n- b\n- c', '<p>a</p>\n<ul>\n<li>b</li>\n<li>c</li>\n</ul>'],
  [
    '<p>a</p><table><tr><td></td><td>b</td></tr></table>',
    'a\n| b',
    'a\n\nc\n\n| b',
    '<p>a</p>\n<p>c</p>\n<table><tr><td></td><td>b</td></tr></table>',
  ],
  ['<p>1 < 2 <b>and</b> 3</p>', '1 **and** 3', '1 **and** 4', '<p>1 <strong>and</strong> 4</p>'],
  [
    `<table><tr><td>${LINK}</td><td></td></tr></table><p>c</p>`,
    'b |\nc',
    'b |\nd | **e**\nc',
    `<table><tr><td>${LINK}</td><td></td></tr><tr><td>d</td><td><strong>e</strong></td></tr></table><p>c</p>`,
  ],
  [
    `<h2>a</h2><p>${LINK} <img alt="c"></p><div class="d"><p>e</p></div>`,
    '## a\nb\ne',
    'b\ne\n## a',
    `<p>${LINK} <img alt="c"></p><div class="d"><p>e</p></div>\n<h2>a</h2>`,
  ],
  [
    `<blockquote>a ${LINK}</blockquote><pre>c</pre><p>d <img alt=">"></p>`,
    'a b\n```\nc\n```\nd',
    'a b `<i>`  \r\n\r\n```js\r\nc\r\n```\r\nd e',
    `<blockquote>a ${LINK} <code>&lt;i&gt;</code></blockquote><pre>c</pre><p>d e <img alt=">"></p>`,
  ],
])('%j reads as %j, and with %j becomes %j', (stored, text, now, html) => {
  // Makes sure that the edit starts from what the agent would really read. Otherwise the row would
  // test a change nobody could make.
  expect(htmlToMarkdown(stored)).toBe(text);
  expect(rewriteHtml(stored, now)).toBe(html);
});
