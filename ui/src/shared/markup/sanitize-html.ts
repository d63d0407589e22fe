// People write texts as HTML, and this page can start programs: what they wrote is built anew from the few elements that text needs.
// Every place that shows or saves such HTML goes through here.

/** What may stay of one kind of text. */
export interface Vocabulary {
  isAllowed: (element: Element) => boolean;
  /** These elements are removed with their content. Of others that are not allowed the content is kept. */
  droppedTags: ReadonlySet<string>;
  /** The value that an attribute keeps, or null when it is removed. */
  cleanAttribute: (tag: string, name: string, value: string) => string | null;
  /** By tag, the attributes that such an element gets whatever its author wrote. */
  ownAttributes: Readonly<Record<string, Readonly<Record<string, string>>>>;
}

/** An address as the browser will read it: without tabs and line breaks, and without blanks or control characters in front. */
export const asBrowsersRead = (address: string): string => address.replace(/[\t\n\r]/g, '').replace(/^(?:[^!-\uffff]|\s)+/, '');

export const isSafeLink = (address: string): boolean =>
  /^(?:https?:|mailto:|(?![a-z][a-z\d+.-]*:))/i.test(asBrowsersRead(address));

function copyOf(element: Element, page: Document, { cleanAttribute, ownAttributes }: Vocabulary): Element {
  const tag = element.localName;
  const copy = page.createElement(tag);
  for (const { name, value } of element.attributes) {
    const clean = cleanAttribute(tag, name, value);
    if (clean !== null) copy.setAttribute(name, clean);
  }
  for (const [name, value] of Object.entries(ownAttributes[tag] ?? {})) copy.setAttribute(name, value);
  return copy;
}

/** What takes the place of an element, when it is not to be cleaned like the others. */
export type Replacement = (element: Element) => Node | null;

/** Nothing in the text loads or runs meanwhile. */
export function sanitizeBy(vocabulary: Vocabulary, html: string | null | undefined, replace: Replacement = () => null): string {
  if (!html) return '';
  const parsed = new DOMParser().parseFromString(html, 'text/html');
  const page = document.implementation.createHTMLDocument();
  const clean = page.createElement('div');
  // Named elements shadow the properties of the parsed document: <img name="body">.
  const body = page.querySelector.call(parsed, 'body');
  // No recursion: tags that overlap, as in <b><div></b>, can nest deep enough to overflow the stack.
  const waiting: [node: Node | null, place: Element][] = [[body, clean]];
  while (waiting.length > 0) {
    const [node, place] = waiting.pop()!;
    if (node instanceof Text) place.append(node.data);
    // A form is recognised by its class, because its fields shadow its properties: <input name="localName">.
    if (!(node instanceof Element) || node instanceof HTMLFormElement) continue;
    const replacement = replace(node);
    if (replacement) place.append(replacement);
    if (replacement || vocabulary.droppedTags.has(node.localName)) continue;
    const inner = vocabulary.isAllowed(node) ? place.appendChild(copyOf(node, page, vocabulary)) : place;
    for (const child of [...node.childNodes].toReversed()) waiting.push([child, inner]);
  }
  return clean.innerHTML;
}

const ALLOWED_TAGS = new Set([
  ...'a b blockquote br code del div em h1 h2 h3 h4 hr i li ol p pre s span strike strong sub sup u ul'.split(' '),
  ...'table tbody td th thead tr'.split(' '),
]);
const ALLOWED_ATTRIBUTES: Record<string, string[]> = {
  a: ['href', 'title', 'target', 'rel'],
  td: ['colspan', 'rowspan'],
  th: ['colspan', 'rowspan'],
  ol: ['start'],
};
/**
 * Without the first two, a table's cells would stand under the wrong headings. Without `start`, a numbered list that continues
 * below another block would begin at 1 again.
 */
const NUMBERS = ['colspan', 'rowspan', 'start'];

function cleanAttribute(tag: string, name: string, value: string): string | null {
  if (!ALLOWED_ATTRIBUTES[tag]?.includes(name)) return null;
  if (name === 'href' && !isSafeLink(value)) return null;
  if (NUMBERS.includes(name) && !(Number(value) > 1)) return null;
  return value;
}

const DESCRIPTION: Vocabulary = {
  isAllowed: ({ localName }) => ALLOWED_TAGS.has(localName),
  droppedTags: new Set(['script', 'style', 'iframe', 'object', 'embed', 'form']),
  cleanAttribute,
  ownAttributes: { a: { rel: 'noopener noreferrer', target: '_blank' } },
};

/** For descriptions and comments. */
export const sanitizeHtml = (html: string | null | undefined, replace?: Replacement): string =>
  sanitizeBy(DESCRIPTION, html, replace);
