import { blocksIn, element } from './render-context.js';

/** Blocks that only the web wiki can show, by their class. */
const UNSUPPORTED_BLOCKS = {
  'wkd-pagelist': 'Page list',
  'wkd-dbembed': 'Database',
  'wkd-form': 'Form',
  'wkd-calendar': 'Calendar',
  'wkd-widget': 'Widget',
  'wkd-mediaembed': 'Media',
};

/** `route` is the data attribute by which the click handler knows what the button does. */
function showPlaceholder(block: HTMLElement, label: string, action: string, route: DOMStringMap): void {
  const button = element('button', 'wkd-open-web', action);
  button.type = 'button';
  Object.assign(button.dataset, route);
  block.replaceChildren(element('span', 'wkd-placeholder-label', label), button);
  block.classList.add('wkd-placeholder');
}

export function renderWikiPlaceholders(container: HTMLElement): void {
  for (const [className, label] of Object.entries(UNSUPPORTED_BLOCKS)) {
    for (const block of blocksIn(container, `.${className}`))
      showPlaceholder(block, `${label} block`, 'Open in web', { openWeb: '1' });
  }
  for (const block of blocksIn(container, '.wkd-actionblock'))
    showPlaceholder(block, 'Action items', 'Show action items', { openPanel: 'actions' });
}
