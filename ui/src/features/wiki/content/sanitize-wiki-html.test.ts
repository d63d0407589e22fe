// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { isEmptyWikiHtml } from '../page/is-empty-wiki-html.js';
import { sanitizeWikiHtml } from './sanitize-wiki-html.js';

test.each([
  ['<p onclick="x()" style="color:red" id="root" class="wkd-note fixed">a</p>', '<p class="wkd-note">a</p>'],
  ['<section><font>a <b>b</b></font></section><!-- c -->', 'a <b>b</b>'],
  ['<div>a<button>b</button><svg><text>c</text></svg><form><p>d</p></form></div>', '<div>a</div>'],
  ['<input type="checkbox" checked name="a"><input><input type="CHECKBOX">', '<input type="checkbox" checked="" disabled="">'],
  ['<code class="language-c++ language- WKD-x">a</code>', '<code class="language-c++">a</code>'],
  [`<p data-a_b="1" data-long="${'x'.repeat(20_001)}" data-ok="1" width="3">a</p>`, '<p data-ok="1">a</p>'],
  ['<p role="dialog">a</p><p role="alertdialog">b</p><p role="note">c</p>', '<p>a</p><p>b</p><p role="note">c</p>'],
  ['<ol start="3" type="a"><li>a</li></ol>', '<ol start="3"><li>a</li></ol>'],
  [null, ''],
])('only allowed elements stay, case %#', (html, clean) => {
  expect(sanitizeWikiHtml(html)).toBe(clean);
});

test.each([
  ['href', ' https://a.example ', true],
  ['href', 'MAILTO:a@b.example', true],
  ['href', '/docs#top', true],
  ['href', 'javascript:x()', false],
  ['href', 'java\tscript:x()', false],
  ['href', 'java\nscript:x()', false],
  ['href', '\u0001javascript:x()', false],
  ['href', 'data:text/html,a', false],
  ['src', '/wiki/docs/attachments/file/1', true],
  ['src', 'data:image/png;base64,AA', true],
  ['src', 'data:image/svg+xml;base64,AA', false],
  ['src', 'http://a.example/a.png', false],
  ['src', '//a.example/a.png', false],
  ['src', '/\\a.example/a.png', false],
  ['src', '/\t/a.example/a.png', false],
])('%s="%s" stays: %s', (name, address, stays) => {
  const clean = sanitizeWikiHtml(name === 'href' ? `<a href="${address}">a</a>` : `<img src="${address}">`);
  expect(/(?:href|src)="([^"]*)"/.exec(clean)?.[1]).toBe(stays ? address : undefined);
});

test.each([
  ['<p>&nbsp; </p><br>', true],
  ['<p>a</p>', false],
  ['<HR>', false],
  ['<div class="wkd-math"></div>', false],
])('%s is empty: %s', (html, empty) => {
  expect(isEmptyWikiHtml(html)).toBe(empty);
});
