/** The tab in front, on the page. */
export const activeTabLayer = () => document.querySelector<HTMLElement>('[data-tab-layer="main"]:not([data-unseen])');

/** Where one writes in the tab in front, if it names such a place. */
export const focusFirstField = () =>
  activeTabLayer()?.querySelector<HTMLElement>('[data-first-focus], .xterm textarea')?.focus({ preventScroll: true });
