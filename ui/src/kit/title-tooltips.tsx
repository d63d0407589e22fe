import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { cx } from './cx.js';
import { TOOLTIP_DELAY_MS, tooltipBox } from './tooltip.js';

interface Hint {
  text: string;
  /** Of the pointer. */
  x: number;
  y: number;
}

/** Empties an element's title, which keeps the browser's own tooltip away, until it is given back. */
function borrowTitle(element: Element) {
  const take = () => {
    loan.text = element.getAttribute('title') ?? '';
    if (loan.text) element.setAttribute('title', '');
    rewrites.takeRecords();
  };
  const giveBack = () => {
    rewrites.disconnect();
    if (element.getAttribute('title') === '') element.setAttribute('title', loan.text);
  };
  const loan = { element, text: '', giveBack };
  const rewrites = new MutationObserver(take);
  rewrites.observe(element, { attributeFilter: ['title'] });
  take();
  return loan;
}

function watchTitles(show: (hint: Hint | null) => void): () => void {
  let loan: ReturnType<typeof borrowTitle> | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let pointer = { x: 0, y: 0 };
  const hide = () => {
    clearTimeout(timer);
    show(null);
  };
  const pointAt = (target: EventTarget | null, pressed = false) => {
    const element = target instanceof Element ? target.closest('[title]:not(iframe)') : null;
    if (element === (loan?.element ?? null)) return;
    hide();
    loan?.giveBack();
    loan = element ? borrowTitle(element) : undefined;
    if (!loan || pressed) return;
    timer = setTimeout(() => loan?.text && loan.element.isConnected && show({ text: loan.text, ...pointer }), TOOLTIP_DELAY_MS);
  };
  const listening = new AbortController();
  const options = { capture: true, passive: true, signal: listening.signal };
  document.addEventListener('pointerover', event => pointAt(event.target, event.buttons > 0), options);
  document.addEventListener('pointerout', event => event.relatedTarget ?? pointAt(null), options);
  document.addEventListener('pointermove', event => (pointer = { x: event.clientX, y: event.clientY }), options);
  for (const type of ['pointerdown', 'keydown', 'wheel']) document.addEventListener(type, hide, options);
  return () => {
    listening.abort();
    pointAt(null);
  };
}

const MARGIN = 8;
const POINTER_HEIGHT = 20;

/** Draws every `title` attribute of the page as a Tooltip. Tables hold thousands of titles, so they share this one box. */
export function TitleTooltips() {
  const [hint, setHint] = useState<Hint | null>(null);
  const box = useRef<HTMLDivElement>(null);
  useEffect(() => watchTitles(setHint), []);
  useLayoutEffect(() => {
    if (!hint || !box.current) return;
    const { offsetWidth: width, offsetHeight: height, style } = box.current;
    const below = hint.y + POINTER_HEIGHT;
    style.left = `${Math.max(MARGIN, Math.min(hint.x - MARGIN, innerWidth - width - MARGIN))}px`;
    style.top = `${below + height + MARGIN > innerHeight ? hint.y - height - MARGIN : below}px`;
  }, [hint]);
  if (!hint) return null;
  return createPortal(
    <div
      ref={box}
      aria-hidden
      className={cx(
        tooltipBox,
        'pointer-events-none fixed top-0 left-0 w-max max-w-96 [unicode-bidi:plaintext] animate-appear whitespace-pre-line',
      )}
    >
      {hint.text}
    </div>,
    document.body,
  );
}
