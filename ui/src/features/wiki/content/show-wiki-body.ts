import type { WikiRenderContext } from './render-context.js';
import { sanitizeWikiHtml } from './sanitize-wiki-html.js';

/** Fills the element with a page or a comment, and has `enliven` complete it. Returns a function that ends this. */
export function showWikiBody(
  body: HTMLElement,
  html: string,
  { source, vars = new Map() }: Pick<WikiRenderContext, 'source'> & Partial<Pick<WikiRenderContext, 'vars'>>,
  enliven: (body: HTMLElement, context: WikiRenderContext) => void,
): () => void {
  const objectUrls: string[] = [];
  let ended = false;
  body.innerHTML = sanitizeWikiHtml(html);
  enliven(body, { source, vars, objectUrls, cancelled: () => ended });
  return () => {
    ended = true;
    for (const url of objectUrls) URL.revokeObjectURL(url);
  };
}
