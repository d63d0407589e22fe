// Where the focus goes when the focused control disappears. This happens late: a closing list returns the focus in a timer, a
// field once it is saved. By then the user may have clicked elsewhere, and moving the focus would close what that click opened.

/** Where `rest` has put the focus. The user has not chosen this place, so the focus may be moved on from it. */
let restingPlace: Element | null = null;

/** Whether the user has moved the focus. When a focused element in a dialog disappears, the dialog gets the focus by itself. */
export function hasFocusMovedOn(): boolean {
  const at = document.activeElement;
  if (at && at === restingPlace) return false;
  const isInPopover = at?.closest('[data-radix-popper-content-wrapper]') != null;
  return isInPopover || at?.matches('body, [role="dialog"], [role="alertdialog"]') === false;
}

/** Whether the focus is in a menu, a list, a popover or a dialog, which closes when the focus leaves. */
export const isLayerFocused = (): boolean =>
  document.activeElement?.closest('[role="menu"], [role="listbox"], [role="dialog"], [role="alertdialog"]') != null;

export const isTextField = (element: Element): boolean => element.matches('input, textarea, [contenteditable="true"]');

/** For the `ref` of an element that replaces the focused control. `autoFocus` would take the focus from the user. */
export function focusIfLost(element: HTMLElement | null | undefined, options?: FocusOptions): void {
  if (!hasFocusMovedOn()) element?.focus(options);
}

/** Runs the function when a closing menu, popover or dialog has returned the focus. The returned function cancels this. */
export function afterFocusReturn(run: () => void): () => void {
  let timer = 0;
  const frame = requestAnimationFrame(() => (timer = window.setTimeout(run)));
  return () => {
    cancelAnimationFrame(frame);
    clearTimeout(timer);
  };
}

const ROWS = 'li, tr, [role="listitem"], [role="row"], [data-row]';
const HEADINGS = ':is(h1, h2, h3, legend):not(.markup *)';
const LAYERS = '[role="menu"], [role="listbox"], [role="dialog"], [role="alertdialog"], [data-radix-popper-content-wrapper]';
/** A lost focus is never moved from one of these to another. */
const SCREENS = `${LAYERS}, [role="tabpanel"], aside, nav`;

const isVisible = (element: Element) => element.checkVisibility({ visibilityProperty: true });

/** The control, its row, the rows after it and those before it, its list, and so on outwards to the edge of its screen. */
function placesAround(control: Element): Element[] {
  const places: Element[] = [];
  for (let at: Element | null = control; at; at = at.parentElement) {
    places.push(at);
    if (at.matches(SCREENS)) break;
    if (!at.matches(ROWS)) continue;
    const rows = [...at.parentElement!.children].filter(row => row.matches(ROWS));
    const index = rows.indexOf(at);
    places.push(...rows.slice(index + 1), ...rows.slice(0, index).toReversed());
  }
  return places;
}

/** What gets the focus in a place: a row, or the list that handles the keys of its rows; elsewhere the heading, or the screen. */
function landingIn(place: Element): Element | null {
  if (place.matches(ROWS)) return place.closest('[aria-activedescendant]') ?? place;
  const heading = [...place.querySelectorAll(HEADINGS)].find(isVisible);
  return heading ?? (place.matches(SCREENS) ? place : null);
}

function rest(places: readonly Element[]): void {
  // While a dialog is open, only the places in it.
  const shown = places.filter(place => document.activeElement?.contains(place) && isVisible(place));
  for (const place of shown) {
    const landing = landingIn(place);
    if (!(landing instanceof HTMLElement)) continue;
    if (!landing.hasAttribute('tabindex')) {
      landing.tabIndex = -1;
      landing.addEventListener('blur', () => landing.removeAttribute('tabindex'), { once: true });
    }
    restingPlace = landing;
    landing.focus({ preventScroll: true }); // the user may be scrolling, and a long list removes rows that are out of sight
    return;
  }
}

const isGone = (control: Element) => !control.isConnected || !isVisible(control) || control.matches(':disabled');

/**
 * When the focused control disappears or is disabled, the next row gets the focus, or else the heading of the section. It is
 * never given to a button, which a key that is still held would press. Code that returns the focus itself goes first, or takes it
 * over later. The returned function stops this.
 */
export function watchLostFocus(): () => void {
  /** The last focused control outside all menus and dialogs. These return the focus to it when they close, unless it has disappeared. */
  let outside = { control: document.body as Element, places: [] as Element[] };

  /** A menu that is opened with the mouse gets the focus, but its button never had it. */
  function onFocusIn({ target }: FocusEvent): void {
    const layer = target instanceof Element && target.closest(LAYERS);
    const opener = layer && layer.id && document.querySelector(`[aria-controls="${layer.id}"]`);
    if (opener && !opener.closest(LAYERS)) outside = { control: opener, places: placesAround(opener) };
  }
  function onFocusOut({ target, relatedTarget }: FocusEvent): void {
    if (!(target instanceof Element)) return;
    const layer = target.closest(LAYERS);
    const places = placesAround(target);
    if (!layer) outside = { control: target, places };
    if (relatedTarget) return;
    const { control, places: placesOutside } = outside;
    const wasOff = target.matches(':disabled');
    const settle = () => {
      const isLost = (wasOff || isGone(target)) && (!layer || layer.isConnected || isGone(control));
      if (isLost && !hasFocusMovedOn()) rest([...places, ...placesOutside]);
    };
    requestAnimationFrame(() => setTimeout(settle));
  }
  document.addEventListener('focusin', onFocusIn);
  document.addEventListener('focusout', onFocusOut);
  return () => {
    document.removeEventListener('focusin', onFocusIn);
    document.removeEventListener('focusout', onFocusOut);
  };
}

/** For `onCloseAutoFocus`. */
export function keepMovedFocus(event: Event): void {
  if (hasFocusMovedOn()) event.preventDefault();
}
