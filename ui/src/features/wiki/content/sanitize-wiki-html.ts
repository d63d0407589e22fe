// Wiki HTML is shown in a page that can start programs, so it is built anew from a fixed vocabulary.

const WIKI_ALLOWED_TAGS = new Set(
  `a abbr b blockquote br caption code col colgroup del details div em figcaption figure h1 h2 h3 h4 h5 h6 hr i img input ins
  kbd li mark ol p pre s small span strike strong sub summary sup table tbody td tfoot th thead tr u ul`.split(/\s+/),
);
/** These go with everything inside them; of all other unknown elements the content stays. */
const WIKI_DROPPED_TAGS = new Set(
  'script style iframe object embed form template link meta base svg math video audio source button select textarea'.split(' '),
);

const WIKI_GLOBAL_ATTRIBUTES = ['title', 'role', 'aria-label', 'aria-hidden', 'colspan', 'rowspan'];
const WIKI_TAG_ATTRIBUTES: Record<string, string[]> = {
  a: ['href'],
  img: ['src', 'alt', 'width', 'height'],
  input: ['type', 'checked'],
  ol: ['start'],
};
const WIKI_DATA_ATTRIBUTE = /^data-[a-z][a-z\d-]*$/;
const WIKI_DATA_MAX_LENGTH = 20_000;
const WIKI_CLASS_TOKEN = /^(?:(?:wkd|co|mm)-[\w-]+|warn|user|doc|active|language-[\w+#-]+)$/;

/** The app looks for open dialogs by their role, and holds the command palette back while it finds one. */
const DIALOG_ROLE = /dialog/i;

const SAFE_LINK_URL = /^(?:https?:|mailto:|(?![a-z][a-z\d+.-]*:))/i;
/** Browsers read "/\" like "//", which leads to another host. */
const SAFE_IMAGE_URL = /^(?:https:|data:image\/(?:png|jpe?g|gif|webp);|\/(?![/\\]))/i;

/** No document nests deeper. What does is kept as text, so that the walk cannot overflow the stack. */
const MAX_DEPTH = 400;

/** An address as the browser will read it: without tabs and line breaks, and without blanks or control characters in front. */
const asBrowsersRead = (address: string) => address.replace(/[\t\n\r]/g, '').replace(/^(?:[^!-\uffff]|\s)+/, '');

/** The value that an attribute keeps, or null when it is dropped. */
function cleanAttribute(tag: string, name: string, value: string): string | null {
  if (name === 'class') {
    const tokens = value.split(/\s+/).filter(token => WIKI_CLASS_TOKEN.test(token));
    return tokens.join(' ') || null;
  }
  if (WIKI_DATA_ATTRIBUTE.test(name)) return value.length <= WIKI_DATA_MAX_LENGTH ? value : null;
  if (!WIKI_GLOBAL_ATTRIBUTES.includes(name) && !WIKI_TAG_ATTRIBUTES[tag]?.includes(name)) return null;
  if (name === 'role' && DIALOG_ROLE.test(value)) return null;
  if (name === 'href' && !SAFE_LINK_URL.test(asBrowsersRead(value))) return null;
  if (name === 'src' && !SAFE_IMAGE_URL.test(asBrowsersRead(value))) return null;
  return value;
}

function appendCleanChildren(from: Node, to: Node, page: Document, depth: number): void {
  for (let child = from.firstChild; child; child = child.nextSibling) {
    const clean = cleanWikiNode(child, page, depth);
    if (clean) to.appendChild(clean);
  }
}

/** The cleaned copy of a node, made in `page`; null when it is dropped. */
function cleanWikiNode(node: Node, page: Document, depth: number): Node | null {
  if (node instanceof Text) return page.createTextNode(node.data);
  if (!(node instanceof Element)) return null;
  // The fields of a form hide its members: with <input name="localName"> inside, `localName` is that input.
  const tag = Reflect.get(Element.prototype, 'localName', node).toLowerCase();
  if (WIKI_DROPPED_TAGS.has(tag)) return null;
  if (depth > MAX_DEPTH) return page.createTextNode(node.textContent);

  const stays = WIKI_ALLOWED_TAGS.has(tag) && (tag !== 'input' || node.getAttribute('type') === 'checkbox');
  const clean = stays ? cleanElement(node, tag, page) : page.createDocumentFragment();
  appendCleanChildren(node, clean, page, depth + 1);
  return clean;
}

function cleanElement(element: Element, tag: string, page: Document): Element {
  const clean = page.createElement(tag);
  for (const attribute of element.attributes) {
    const name = attribute.name.toLowerCase();
    const value = cleanAttribute(tag, name, attribute.value);
    if (value !== null) clean.setAttribute(name, value);
  }
  if (tag === 'input') clean.setAttribute('disabled', '');
  return clean;
}

/** Never fails, and nothing in the text loads or runs meanwhile. */
export function sanitizeWikiHtml(html: string | null | undefined): string {
  if (!html) return '';
  // Named elements hide the members of their document too, so none of the parsed one's is used.
  const parsed = new DOMParser().parseFromString(html, 'text/html');
  const page = document.implementation.createHTMLDocument();
  const body = page.querySelector.call(parsed, 'body');
  const container = page.createElement('div');
  if (body) appendCleanChildren(body, container, page, 0);
  return container.innerHTML;
}
