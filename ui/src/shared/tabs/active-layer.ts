/** The element of the active tab. */
export const activeTabLayer = () => document.querySelector<HTMLElement>('[data-tab-layer="main"]:not([data-unseen])');

const FIRST_FIELD = '[data-first-focus], [data-focused-pane] .xterm textarea';

/** Focuses the place in the active tab where the user writes, if the tab marks one. */
export const focusFirstField = () => activeTabLayer()?.querySelector<HTMLElement>(FIRST_FIELD)?.focus({ preventScroll: true });
