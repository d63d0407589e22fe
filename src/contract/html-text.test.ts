/*
 * Pins down where `isHtml` draws the line: an end tag or `<br>` makes a text HTML, but start tags
 * in prose and tags in Markdown code or quoted lines do not.
 */
import { expect, test } from 'vitest';
import { isHtml } from './html-text.js';

// In the row with four backticks, the inner three must not end the block, or `<p>b</p>` would
// count as markup.
test.each([
  ['<p>Hello</p>', true],
  ['Hello<br>you', true],
  ['See <a href="https://shop.test">the shop</a>', true],
  ['<p>A block begins with ```</p><p>and a word.</p>', true],
  ['The <div> around the button is missing, use <b> or <strong>.', false],
  ['- Close `<ul><li>a</li></ul>`\n```html\n<p>a</p>\n```', false],
  ['> ```html\n> <p>a</p>', false],
  ['Notes:\n\n1. Cart.jsx:4\n   > <li>{name}</li>\n   Add a key.', false],
  ['````text\n```html\n<p>a</p>\n```\n<p>b</p>\n````', false],
  ['Return Promise<string>', false],
])('%j is HTML: %s', (text, expected) => {
  expect(isHtml(text)).toBe(expected);
});
