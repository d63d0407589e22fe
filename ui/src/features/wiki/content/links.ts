// Where a click inside a page's body leads.
import type { MouseEvent } from 'react';
import type { Source } from '../../../api/source.js';
import { isWikiId } from '../../../api/wiki-request.js';
import { openExternal } from '../../../shared/tabs/open-external.js';
import { openTaskTab } from '../../../shared/tabs/open-task.js';
import { openWikiPageTab } from '../../../shared/tabs/open-wiki-page.js';
import { blocksIn } from './render-context.js';

export interface WikiLinkTargets {
  source: Source;
  onOpenWeb?: (() => void) | undefined;
  /** Takes the name of a side panel, such as "actions". */
  onOpenPanel?: ((panel: string) => void) | undefined;
}

/** Links to pages and tasks have no address, so the browser does not take them for links. */
export const ADDRESSLESS_LINKS = '[data-docref]:not([href]), a[data-task]:not([href])';

export function makeLinksFocusable(container: HTMLElement): void {
  for (const link of blocksIn(container, ADDRESSLESS_LINKS)) {
    link.tabIndex = 0;
    link.setAttribute('role', 'link');
  }
}

/** With its skin tone, variation selector and joined parts. */
const LEADING_EMOJI = /^\s*\p{Extended_Pictographic}(?:\p{Emoji_Modifier}|\uFE0F|\u200D\p{Extended_Pictographic})*/u;
const titleIn = (link: HTMLElement) => link.textContent.replace(LEADING_EMOJI, '').trim() || 'Wiki page';

export function routeWikiClick(event: MouseEvent, { source, onOpenWeb, onOpenPanel }: WikiLinkTargets): void {
  const nearest = (selector: string) => (event.target as Element).closest<HTMLElement>(selector);
  const page = nearest('[data-docref]');
  const task = nearest('a[data-task]');
  const panel = nearest('[data-open-panel]');
  const link = nearest('a[href]');
  if (page || task || link) event.preventDefault();

  if (page) {
    const id = Number(page.dataset['docref']);
    if (isWikiId(id)) openWikiPageTab({ id, title: titleIn(page) }, source);
  } else if (task) {
    const id = Number(task.dataset['task']);
    if (isWikiId(id)) openTaskTab({ id }, source); // the link's text may be any words
  } else if (nearest('[data-open-web]')) {
    onOpenWeb?.();
  } else if (panel) {
    onOpenPanel?.(panel.dataset['openPanel'] ?? '');
  } else if (link) {
    void openExternal(link.getAttribute('href') ?? ''); // a relative address opens nothing
  }
}
