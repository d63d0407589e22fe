import { blocksIn, element } from './render-context.js';

const childrenWith = (parent: Element, className: string) =>
  [...parent.children].filter((child): child is HTMLElement => child.classList.contains(className));

const ARROW_STEPS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 };

function buildTabBar(panes: HTMLElement[]): HTMLElement {
  const bar = element('div', 'wkd-tabbar');
  bar.setAttribute('role', 'tablist');
  const buttons = panes.map((pane, index) => {
    const button = bar.appendChild(element('button', 'wkd-tabbtn', pane.dataset['title'] || `Tab ${index + 1}`));
    button.type = 'button';
    button.setAttribute('role', 'tab');
    button.addEventListener('click', () => select(index));
    button.addEventListener('keydown', ({ key }) => {
      const step = ARROW_STEPS[key];
      const neighbour = step && buttons.at((index + step) % buttons.length);
      if (!neighbour) return;
      neighbour.focus();
      neighbour.click();
    });
    return button;
  });

  function select(chosen: number): void {
    for (const [index, button] of buttons.entries()) {
      panes[index]?.classList.toggle('active', index === chosen);
      button.classList.toggle('active', index === chosen);
      button.setAttribute('aria-selected', String(index === chosen));
    }
  }

  const open = panes.findIndex(pane => pane.classList.contains('active'));
  select(Math.max(open, 0));
  return bar;
}

export function buildWikiTabs(container: HTMLElement): void {
  for (const group of blocksIn(container, '.wkd-tabs')) {
    const panes = childrenWith(group, 'wkd-tab');
    if (panes.length === 0) continue;
    for (const storedBar of childrenWith(group, 'wkd-tabbar')) storedBar.remove();
    group.prepend(buildTabBar(panes));
  }
}
