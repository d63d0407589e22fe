// People write descriptions and comments as HTML, and this page can start programs: what they wrote is built anew from the
// few elements that text needs. Every place that shows or saves such HTML goes through here.

const ALLOWED_TAGS = new Set([
  ...'a b blockquote br code del div em h1 h2 h3 h4 hr i li ol p pre s span strike strong sub sup u ul'.split(' '),
  ...'table tbody td th thead tr'.split(' '),
]);
const ALLOWED_ATTRIBUTES = ['href', 'title', 'target', 'rel'];
const SPANS = ['colspan', 'rowspan'];
/** Without them cells would stand under the wrong headings, and steps that go on below a block would begin at 1 again. */
const NUMBERS: Record<string, string[]> = { td: SPANS, th: SPANS, ol: ['start'] };
/** These elements are removed with their content. Of other unknown elements the text is kept. */
const DROPPED_TAGS = new Set(['script', 'style', 'iframe', 'object', 'embed', 'form']);
const SAFE_SCHEMES = ['http', 'https', 'mailto'];

/** Reads the address as the browser will: without line breaks and tabs, and without whatever stands before the first letter. */
function isSafeLink(address: string): boolean {
  const read = address.replace(/[\t\n\r]/g, '').replace(/^[^!-\uffff]+/, '');
  const [, scheme] = /^([a-z][a-z\d+.-]*):/i.exec(read) ?? [];
  return scheme === undefined || SAFE_SCHEMES.includes(scheme.toLowerCase());
}

function cleanLink(link: Element, from: Element): void {
  for (const { name, value } of from.attributes)
    if (ALLOWED_ATTRIBUTES.includes(name) && (name !== 'href' || isSafeLink(value))) link.setAttribute(name, value);
  link.setAttribute('rel', 'noopener noreferrer');
  link.setAttribute('target', '_blank');
}

function copyNumbers(clean: Element, from: Element): void {
  for (const name of NUMBERS[clean.localName] ?? []) {
    const number = Number(from.getAttribute(name));
    if (number > 1) clean.setAttribute(name, String(number));
  }
}

/** What takes the place of an element, when it is not to be cleaned like the others. */
export type Replacement = (element: Element) => Node | null;

function copyChildren(from: Node, to: Element, replace: Replacement): void {
  for (const node of from.childNodes) {
    // A form is recognised by its class, because its fields shadow its properties: <input name="localName">.
    if (node instanceof HTMLFormElement) continue;
    if (node.nodeType === Node.TEXT_NODE) to.append(node.nodeValue ?? '');
    else if (node.nodeType === Node.ELEMENT_NODE) copyElement(node as Element, to, replace);
  }
}

function copyElement(element: Element, to: Element, replace: Replacement): void {
  const replacement = replace(element);
  if (replacement) return to.append(replacement);
  const tag = element.localName.toLowerCase();
  if (DROPPED_TAGS.has(tag)) return;
  if (!ALLOWED_TAGS.has(tag)) return copyChildren(element, to, replace);
  const clean = to.appendChild(to.ownerDocument.createElement(tag));
  if (tag === 'a') cleanLink(clean, element);
  copyNumbers(clean, element);
  copyChildren(element, clean, replace);
}

export function sanitizeHtml(html: string | null | undefined, replace: Replacement = () => null): string {
  if (!html) return '';
  // Nothing loads or runs in either document. Named elements can shadow the properties of the parsed one: <img name="body">.
  const parsed = new DOMParser().parseFromString(html, 'text/html');
  const clean = document.implementation.createHTMLDocument().createElement('div');
  copyChildren(Reflect.get(Document.prototype, 'body', parsed), clean, replace);
  return clean.innerHTML;
}
