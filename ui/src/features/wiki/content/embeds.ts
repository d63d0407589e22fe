// Other pages, and named parts of them, shown inside a page.
import { ApiError } from '../../../api/request.js';
import { sentenceOf } from '../../../api/sentence.js';
import { wikiExcerpt, wikiPageContent } from '../../../api/wiki.js';
import { iconAndTitle } from '../icon-and-title.js';
import { labelCodeBlocks } from './code-blocks.js';
import { renderWikiDiagrams } from './diagrams.js';
import { loadWikiImages } from './images.js';
import { makeLinksFocusable } from './links.js';
import { renderWikiMath } from './math.js';
import { blocksIn, element, type WikiRenderContext } from './render-context.js';
import { sanitizeWikiHtml } from './sanitize-wiki-html.js';

/** These blocks are emptied inside an embedded page. Otherwise two pages that embed each other would never end. */
const NESTED_BLOCKS =
  '.wkd-pageembed, .wkd-include, .wkd-tabbar, .wkd-actionblock, .wkd-pagelist, .wkd-dbembed, .wkd-form, .wkd-calendar, .wkd-widget';

/**
 * The nested blocks have to be emptied before the other steps start, or those would also work on
 * content that is about to go. The context is that of the outer page, so leaving that page cancels
 * the work in here too.
 */
function fillNested(body: HTMLElement, html: string, context: WikiRenderContext): void {
  body.innerHTML = sanitizeWikiHtml(html);
  for (const nested of blocksIn(body, NESTED_BLOCKS)) nested.replaceChildren();
  void labelCodeBlocks(body, context);
  void renderWikiMath(body, context);
  void renderWikiDiagrams(body, context);
  loadWikiImages(body, context);
}

/** Only a client error means that the page does not exist. Any other failure is shown as it is. */
function missing(e: unknown, notFound: string): HTMLElement {
  // A status of 404 or 403 gives the `notFound` text, while 500 gives the error's own sentence. So
  // does a status of 0 or an error of another class.
  const isRefusal = e instanceof ApiError && e.status > 0 && e.status < 500;
  return element('div', 'wkd-inc-missing', isRefusal ? notFound : sentenceOf(e));
}

/**
 * Shows a waiting text, then either the page or a message in the same body. A failed request is
 * caught and turned into an element, so the type of the result tells the two apart.
 */
async function embedPage(block: HTMLElement, context: WikiRenderContext): Promise<void> {
  const id = Number(block.dataset['doc']);
  const head = element('div', 'wkd-pe-head', 'Embedded page');
  const body = element('div', 'wkd-pe-body', 'Loading...');
  block.replaceChildren(head, body);
  const page = await wikiPageContent(id, context.source).catch((e: unknown) => missing(e, 'Page not found.'));
  // The page may have been left during the request, and then nothing more is put into the block.
  if (context.cancelled()) return;
  if (page instanceof HTMLElement) return body.replaceChildren(page);
  const open = element('a', 'wkd-pe-open', 'Open');
  // The link has no address. It carries the id of the page in `data-docref` instead.
  open.dataset['docref'] = String(id);
  head.replaceChildren(iconAndTitle(page), open);
  fillNested(body, page.content || '<p></p>', context);
  // Runs on the whole block and not just its body, because the Open link is in the heading. It has
  // to come after the content is filled in, so that the links in there are found as well.
  makeLinksFocusable(block);
}

/**
 * Works like `embedPage`, but asks for one named part of a page. The heading with the name stays
 * when the excerpt is missing, so the reader can see which one was meant.
 */
async function includeExcerpt(block: HTMLElement, context: WikiRenderContext): Promise<void> {
  const { doc, name = '' } = block.dataset;
  const body = element('div', 'wkd-inc-body', 'Loading...');
  block.replaceChildren(element('div', 'wkd-inc-head', `Included excerpt: ${name}`), body);
  const excerpt = await wikiExcerpt(Number(doc), name, context.source).catch((e: unknown) =>
    missing(e, 'Excerpt not found on the source page.'),
  );
  if (context.cancelled()) return;
  if (excerpt instanceof HTMLElement) return body.replaceChildren(excerpt);
  fillNested(body, excerpt.content, context);
  makeLinksFocusable(block);
}

/**
 * Starts all requests without waiting, and each block fills itself when its answer arrives.
 * Embedded content does not come through here again, which keeps embedding to one level.
 */
export function renderWikiEmbeds(container: HTMLElement, context: WikiRenderContext): void {
  for (const block of blocksIn(container, '.wkd-pageembed')) void embedPage(block, context);
  for (const block of blocksIn(container, '.wkd-include')) void includeExcerpt(block, context);
}
