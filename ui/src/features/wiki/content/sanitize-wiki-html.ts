import { asBrowsersRead, isSafeLink, sanitizeBy, type Vocabulary } from '../../../shared/markup/sanitize-html.js';

const WIKI_ALLOWED_TAGS = new Set(
  `a abbr b blockquote br caption code col colgroup del details div em figcaption figure h1 h2 h3 h4 h5 h6 hr i img input ins
  kbd li mark ol p pre s small span strike strong sub summary sup table tbody td tfoot th thead tr u ul`.split(/\s+/),
);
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

/** Browsers read "/\" like "//", which leads to another host. */
const SAFE_IMAGE_URL = /^(?:https:|data:image\/(?:png|jpe?g|gif|webp);|\/(?![/\\]))/i;

function cleanAttribute(tag: string, name: string, value: string): string | null {
  if (name === 'class') {
    const tokens = value.split(/\s+/).filter(token => WIKI_CLASS_TOKEN.test(token));
    return tokens.join(' ') || null;
  }
  if (WIKI_DATA_ATTRIBUTE.test(name)) return value.length <= WIKI_DATA_MAX_LENGTH ? value : null;
  if (!WIKI_GLOBAL_ATTRIBUTES.includes(name) && !WIKI_TAG_ATTRIBUTES[tag]?.includes(name)) return null;
  if (name === 'role' && DIALOG_ROLE.test(value)) return null;
  if (name === 'href' && !isSafeLink(value)) return null;
  if (name === 'src' && !SAFE_IMAGE_URL.test(asBrowsersRead(value))) return null;
  return value;
}

const WIKI: Vocabulary = {
  isAllowed: element =>
    WIKI_ALLOWED_TAGS.has(element.localName) && (element.localName !== 'input' || element.getAttribute('type') === 'checkbox'),
  droppedTags: WIKI_DROPPED_TAGS,
  cleanAttribute,
  ownAttributes: { input: { disabled: '' } },
};

export const sanitizeWikiHtml = (html: string | null | undefined): string => sanitizeBy(WIKI, html);
