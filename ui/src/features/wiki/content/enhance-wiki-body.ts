/*
 * Turns the static HTML of a wiki body into its working form by running each step on the same
 * container. Variables are filled in first, so the later steps meet the final text. The steps
 * marked `void` go on after the function has returned and use the context to see whether the page
 * has been left. Links are made focusable last, after the other steps have had their first go;
 * embeds do this themselves for what they load later.
 */
import { labelCodeBlocks } from './code-blocks.js';
import { renderWikiDiagrams } from './diagrams.js';
import { renderWikiEmbeds } from './embeds.js';
import { loadWikiImages } from './images.js';
import { makeLinksFocusable } from './links.js';
import { renderWikiMath } from './math.js';
import { renderWikiPlaceholders } from './placeholders.js';
import type { WikiRenderContext } from './render-context.js';
import { buildWikiTabs } from './tab-groups.js';
import { fillPageVariables } from './variables.js';

function openWikiDetails(container: HTMLElement): void {
  // Only the value "0" keeps a section closed. One without the attribute is opened.
  for (const details of container.querySelectorAll('details')) details.open = details.dataset['open'] !== '0';
}

/** Renders the special blocks of a sanitized body. Some steps finish later; each shows its failures in place. */
export function enhanceWikiBody(container: HTMLElement, context: WikiRenderContext): void {
  fillPageVariables(container, context.vars);
  void labelCodeBlocks(container, context);
  void renderWikiMath(container, context);
  void renderWikiDiagrams(container, context);
  buildWikiTabs(container);
  openWikiDetails(container);
  renderWikiEmbeds(container, context);
  renderWikiPlaceholders(container);
  loadWikiImages(container, context);
  makeLinksFocusable(container);
}
