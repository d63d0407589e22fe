/** The tab in front, on the page. */
export const activeTabLayer = () => document.querySelector<HTMLElement>('[data-tab-layer="main"]:not([data-unseen])');

const FIRST_FIELD = '[data-first-focus], [data-focused-pane] .xterm textarea';

/** Where one writes in the tab in front, if it names such a place. */
export const focusFirstField = () => activeTabLayer()?.querySelector<HTMLElement>(FIRST_FIELD)?.focus({ preventScroll: true });
