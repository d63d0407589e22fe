import { useLayoutEffect, useRef, type FocusEvent } from 'react';

/**
 * Keeps the focus on a card that is mounted again when a poll moves it to another lane. Spread the result on an element around
 * the cards. Each card names itself in `data-card`.
 */
export function useCardFocus() {
  const ref = useRef<HTMLDivElement>(null);
  const focused = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    const card = focused.current;
    if (!card || card.isConnected) return;
    focused.current = null;
    if (document.activeElement !== document.body) return;
    const cards = [...(ref.current?.querySelectorAll<HTMLElement>('[data-card]') ?? [])];
    cards.find(({ dataset }) => dataset['card'] === card.dataset['card'])?.focus({ preventScroll: true });
  });
  function onFocus({ target }: FocusEvent<HTMLElement>): void {
    focused.current = target.closest('[data-card]');
  }
  return { ref, onFocus };
}
