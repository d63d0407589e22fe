// Descriptions do not show pictures, frames, drawings and checkboxes, but editing the text beside them must not delete them.
// In the editor, a box with a name stands for each, and for each mention. It is an image without an address, because that is one
// letter for the browser's editing commands.
import { escapeHtml } from '#contract/escape-html.js';
import { isHtml } from '#contract/html-text.js';
import { markdownAsHtml } from '../markup/ChatMarkdown.js';
import { sanitizeHtml } from '../markup/sanitize-html.js';
import { stylesAsMarkup, templateOf } from './pasted-html.js';

const THINGS = 'img, video, audio, svg, input, iframe, oembed, embed, object';
const NAMES: Record<string, string> = { img: 'Picture', video: 'Video', audio: 'Sound', svg: 'Drawing', input: 'Field' };
/** The attribute of a box with what it stands for. It is encoded, so that no tags are found in it. */
const MARKUP = 'data-markup';

/** What the boxes of this app stand for. One that is pasted from a foreign page could bring any markup. */
const known = new Set<string>();

function nameOf(element: Element): string {
  const isMention = element.localName === 'span' && /mention|data-user/.test((element.cloneNode() as Element).outerHTML);
  if (isMention) return element.textContent;
  if (element.matches('input[type="checkbox"]')) return element.hasAttribute('checked') ? 'Ticked' : 'Not ticked';
  return element.matches(THINGS) ? element.getAttribute('alt') || (NAMES[element.localName] ?? 'Embedded page') : '';
}

function boxOf(markup: string, name: string): Element {
  known.add(markup);
  const box = document.createElement('img');
  box.setAttribute(MARKUP, markup);
  box.alt = name;
  return box;
}

const withBoxes = (html: string, markupOf: (element: Element) => string): string =>
  sanitizeHtml(html, element => {
    const name = nameOf(element);
    return name ? boxOf(encodeURIComponent(markupOf(element)), name) : null;
  });

/** Replaces the boxes. Of one that this app has not made, only the name is left. */
const replaceBoxes = (html: string, replace: (markup: string, name: string) => Node): string =>
  sanitizeHtml(html, box => {
    const markup = box.getAttribute(MARKUP);
    if (markup === null) return null;
    const name = box.getAttribute('alt') ?? '';
    return known.has(markup) ? replace(markup, name) : document.createTextNode(name);
  });

/** Cleans HTML that is pasted into the text, from a description or from elsewhere. */
export const pastedHtml = (pasted: string): string =>
  replaceBoxes(stylesAsMarkup(pasted), boxOf)
    // Without their styles, spans mean nothing, and the browser would need seconds to remove those of a log.
    .replace(/<\/?span>/g, '');

/** In an empty text, the first line has to be a paragraph, too. */
const asHtml = (stored: string): string => (isHtml(stored) ? stored : markdownAsHtml(stored) || '<p><br></p>');

/** Whether two stored texts look the same, ticks included. Attributes may differ each time, such as the address of a picture. */
export const looksTheSame = (one: string, other: string): boolean =>
  withBoxes(asHtml(one), nameOf) === withBoxes(asHtml(other), nameOf);

const markupOf = (node: Node): string => (node instanceof Element ? node.outerHTML : escapeHtml(node.textContent!));

/**
 * Shows a stored text in the editor, and returns the function that reads there what is to be saved. What stands directly in the text,
 * such as a paragraph or a whole table, is saved as it was stored if nobody has touched it, with all that is not shown.
 */
export function openText(area: Element, stored: string): () => string {
  const parts = new Map<Node, { shown: string; markup: string; look: Attr[] }>();
  area.replaceChildren();
  for (const node of [...templateOf(asHtml(stored)).content.childNodes]) {
    const part = templateOf('');
    part.content.append(node);
    const markup = part.innerHTML;
    if (!(node instanceof Text)) part.innerHTML = withBoxes(stylesAsMarkup(markup), element => element.outerHTML);
    const [first, ...others] = part.content.childNodes;
    const look = Array.from((node as Element).attributes ?? []).filter(({ name }) => name === 'class' || name === 'style');
    if (first && others.length === 0) parts.set(first, { shown: markupOf(first), markup, look });
    area.append(part.content);
  }

  const save = (node: Node): string => {
    const shown = markupOf(node);
    const part = parts.get(node);
    if (part?.shown === shown) return part.markup;
    if (node instanceof Text) return shown;
    const saved = templateOf(replaceBoxes(shown, markup => templateOf(decodeURIComponent(markup)).content));
    // A paragraph that somebody corrects stays on the right, and a table as wide as it was.
    for (const { name, value } of part?.look ?? []) saved.content.firstElementChild!.setAttribute(name, value);
    return saved.innerHTML;
  };
  const read = () => Array.from(area.childNodes, save).join('');
  const unchanged = read();
  return () => {
    const edited = read();
    return edited === unchanged ? stored : edited;
  };
}
