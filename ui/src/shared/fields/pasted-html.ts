// A description keeps no styles. What a pasted text owes to its styles is written as markup here, before they are removed.
import { withLastingBlanks } from '#contract/html-text.js';

/** A description does not keep these elements, but their text stands on lines of its own. */
const BLOCKS = `address, article, aside, dd, details, dt, fieldset, figcaption, figure, footer, h5, h6, header, legend, main, nav,
  section, summary, :is(a, span)[style*="display: block"], [style*="display: flex"] > :is(a, span, button)`;
/** Blanks and line breaks between the parts of these are never shown. */
const LISTS = 'table, thead, tbody, tfoot, tr, ul, ol, dl';
const LINE_END = '\u2028';

const styleOf = (element: Element | null): string => element?.getAttribute('style') ?? '';

function keepLines(text: Text): void {
  const parent = text.parentElement;
  if (!parent || parent.matches(LISTS) || parent.closest('pre')) return;
  const showsLines = /white-space[^;]*:\s*(?:pre|break)/.test(styleOf(parent.closest('[style*="white-space"]')));
  if (!showsLines) return;
  text.data = withLastingBlanks(text.data).replaceAll('\n', LINE_END);
  const isFirst = !text.previousSibling && !parent.previousSibling;
  if (!isFirst) text.data = text.data.replace(/^\u00a0(?!\u00a0)/, ' '); // it only parts two words
}

/** Nothing in it loads or runs. */
export function templateOf(html: string): HTMLTemplateElement {
  const template = document.createElement('template');
  template.innerHTML = html;
  return template;
}

export function stylesAsMarkup(html: string): string {
  const template = templateOf(html);
  const texts = document.createTreeWalker(template.content, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) keepLines(texts.currentNode as Text);
  for (const block of template.content.querySelectorAll(BLOCKS)) {
    const line = document.createElement('div');
    block.replaceWith(line);
    line.append(block);
  }
  // If the words of an item stand in a paragraph, Enter would move their end below its inner list.
  for (const text of template.content.querySelectorAll(':is(li, li > div) > p:first-child')) text.replaceWith(...text.childNodes);
  // A browser's word processor puts all that it copies into such an element.
  for (const bold of template.content.querySelectorAll('b, strong')) {
    if (/font-weight:\s*(?:normal|400)/.test(styleOf(bold))) bold.replaceWith(...bold.childNodes);
  }
  return template.innerHTML.replaceAll(LINE_END, '<br>');
}
