import type { KeyboardEvent } from 'react';

const SCROLL_KEYS = ['ArrowDown', 'ArrowUp', 'ArrowLeft', 'ArrowRight', 'PageDown', 'PageUp', 'Home', 'End'];

const scrolls = (element: HTMLElement) =>
  element.scrollHeight > element.clientHeight && ['auto', 'scroll'].includes(getComputedStyle(element).overflowY);

/** While a tab or a dialog itself has the focus, these keys go to the list in it, or scroll it. */
export function giveKeysToList(event: KeyboardEvent<HTMLElement>): void {
  const { key, target, currentTarget, nativeEvent } = event;
  if (target !== currentTarget || !SCROLL_KEYS.includes(key)) return;
  const list =
    currentTarget.querySelector<HTMLElement>('[data-scroller]') ??
    [...currentTarget.querySelectorAll<HTMLElement>('*')].find(scrolls);
  if (!list) return;
  if (!list.hasAttribute('tabindex')) list.tabIndex = -1;
  list.focus({ preventScroll: true });
  if (!list.dispatchEvent(new KeyboardEvent(nativeEvent.type, nativeEvent))) event.preventDefault();
}
