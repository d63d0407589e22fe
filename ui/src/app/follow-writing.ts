import { bindingFromEvent } from '../shared/shortcuts/binding.js';
import { isTyped } from '../shared/shortcuts/dispatch.js';
import { activeTabLayer } from '../shared/tabs/active-layer.js';

const TODO_BOX = '[aria-label="New to-do"]';
/** Where one writes to an agent or a program, or a list of one's own. */
export const BOX = `:is(textarea:is([data-first-focus], [aria-label="Side chat"] *, .xterm *), ${TODO_BOX})`;
const TAB = '[data-tab-layer]';

/** After a word, a space goes on with the text. Elsewhere it scrolls, or presses a button. */
function isText(event: KeyboardEvent, { value }: HTMLTextAreaElement): boolean {
  if (/^Mod\+(Shift\+)?V$/.test(bindingFromEvent(event) ?? '')) return true;
  const isWritten = event.key === ' ' ? /\S$/.test(value) : /^\S$/u.test(event.key);
  return isWritten && !event.ctrlKey && !event.altKey && !event.metaKey;
}

/** The browser takes back the page's newest typing, wherever that is: only the text that has the keyboard may change. */
function keepOtherText(event: InputEvent): void {
  const isHere = event.target instanceof Element && event.target.contains(document.activeElement);
  if (event.inputType.startsWith('history') && !isHere) event.preventDefault();
}

/**
 * Whoever clicks beside a message or a terminal and types on means to write there, so no letter is a shortcut then. The box is the
 * one beside what was clicked, or else the last one. On a tab without such a box, and after Tab or Ctrl+F6, all shortcuts work.
 */
export function followWriting(signal: AbortSignal): void {
  /** The last box that had the keyboard, or since then a tab without one. */
  let last: Element | null = null;
  let hasClicked = false;

  function onFocusIn({ target }: FocusEvent): void {
    if (!(target instanceof Element)) return;
    const tab = target.closest(TAB);
    if (target.matches(BOX)) last = target;
    else if (tab && !tab.querySelector(BOX)) last = tab;
  }

  function boxFor(clicked: Element): HTMLTextAreaElement | null | undefined {
    const lastPlace = last?.checkVisibility() ? last : activeTabLayer();
    const clickedPlace = clicked.closest(`${TAB}, :has(${BOX})`);
    const isInTabOrPane = Boolean(clickedPlace?.closest(`${TAB}, aside`));
    const holdsLastPlace = Boolean(clickedPlace?.contains(lastPlace));
    const place = isInTabOrPane && !holdsLastPlace ? clickedPlace : lastPlace;
    return place?.matches(BOX) ? (place as HTMLTextAreaElement) : place?.querySelector<HTMLTextAreaElement>(BOX);
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key === 'Tab' || event.key === 'F6') hasClicked = false;
    if (!hasClicked || event.defaultPrevented || isTyped(event)) return;
    const box = boxFor(event.target as Element);
    if (!box || !isText(event, box)) return;
    if (box.matches(TODO_BOX) && event.key.toLowerCase() === 'n') return; // N leads there without being written
    event.stopImmediatePropagation(); // it is no shortcut
    box.focus({ preventScroll: true }); // and gets this key, too
  }

  window.addEventListener('pointerdown', () => (hasClicked = true), { signal, capture: true });
  window.addEventListener('focusin', onFocusIn, { signal });
  document.addEventListener('keydown', onKeyDown, { signal }); // before the shortcuts, also those of a screen
  window.addEventListener('beforeinput', keepOtherText, { signal, capture: true });
}
