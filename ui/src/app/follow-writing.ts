import { bindingFromEvent } from '../shared/shortcuts/binding.js';
import { isTyped } from '../shared/shortcuts/dispatch.js';
import { activeTabLayer } from '../shared/tabs/active-layer.js';

const TODO_BOX = '[aria-label="New to-do"]';
/** The fields for writing to an agent or a program, and for new to-dos. */
export const BOX = `:is(textarea:is([data-first-focus], [aria-label="Side chat"] *, .xterm *), ${TODO_BOX})`;
const TAB = '[data-tab-layer]';

/** After a word, a space continues the text. Elsewhere, it scrolls or presses a button. */
function isText(event: KeyboardEvent, { value }: HTMLTextAreaElement): boolean {
  if (/^Mod\+(Shift\+)?V$/.test(bindingFromEvent(event) ?? '')) return true;
  const isWritten = event.key === ' ' ? /\S$/.test(value) : /^\S$/u.test(event.key);
  return isWritten && !event.ctrlKey && !event.altKey && !event.metaKey;
}

/** The browser's undo would change the text that was typed last, wherever it is. Only the focused field may change. */
function keepOtherText(event: InputEvent): void {
  const isHere = event.target instanceof Element && event.target.contains(document.activeElement);
  if (event.inputType.startsWith('history') && !isHere) event.preventDefault();
}

/**
 * If the user clicks beside a message box or a terminal and types, the text goes there, and no letter is a shortcut. The field
 * nearest to the click is used, else the last one. On a tab without such a field, and after Tab or Ctrl+F6, all shortcuts work.
 */
export function followWriting(signal: AbortSignal): void {
  /** The last of these fields that had the focus, or a tab without one if that was shown since. */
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
    if (box.matches(TODO_BOX) && event.key.toLowerCase() === 'n') return; // N only moves to the field, and is not typed there
    event.stopImmediatePropagation(); // not a shortcut
    box.focus({ preventScroll: true }); // the field also gets this key
  }

  window.addEventListener('pointerdown', () => (hasClicked = true), { signal, capture: true });
  window.addEventListener('focusin', onFocusIn, { signal });
  document.addEventListener('keydown', onKeyDown, { signal }); // before the listeners for shortcuts, including those of a screen
  window.addEventListener('beforeinput', keepOtherText, { signal, capture: true });
}
