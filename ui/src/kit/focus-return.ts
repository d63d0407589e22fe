// Where the focus goes when the control that had it has gone. It always comes late: a list that closes returns it in a timer, a
// field once it is saved. By then the user may have clicked elsewhere, and taking the focus back would close what that click opened.

/** Where the focus waits for the user, who has not chosen this place. */
let restingPlace: Element | null = null;

/** A dialog takes the focus itself when the focused element in it disappears, which is no move of the user's. A popover does not. */
export function hasFocusMovedOn(): boolean {
  const at = document.activeElement;
  if (at && at === restingPlace) return false;
  const isInPopover = at?.closest('[data-radix-popper-content-wrapper]') != null;
  return isInPopover || at?.matches('body, [role="dialog"], [role="alertdialog"]') === false;
}

/** Whether the user is in a menu, a list, a popover or a dialog, which a move of the focus would close. */
export const isLayerFocused = (): boolean =>
  document.activeElement?.closest('[role="menu"], [role="listbox"], [role="dialog"], [role="alertdialog"]') != null;

export const isTextField = (element: Element): boolean => element.matches('input, textarea, [contenteditable="true"]');

/** Serves as the `ref` of an element that replaces the focused control. `autoFocus` would take the focus from the user. */
export function focusIfLost(element: HTMLElement | null | undefined, options?: FocusOptions): void {
  if (!hasFocusMovedOn()) element?.focus(options);
}

/** Runs when a menu, a popover or a dialog that closes now has returned the focus. The returned function stops this. */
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
/** The focus never goes on from one of these to another. */
const SCREENS = `${LAYERS}, [role="tabpanel"], aside, nav`;

const isVisible = (element: Element) => element.checkVisibility({ visibilityProperty: true });

/** The row of a control, those after it and those before it, its list, and so on outwards, up to the end of its screen. */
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

/** A row, the list around it if that has the keys for all its rows, or the heading of any other place. A screen may have none. */
function landingIn(place: Element): Element | null {
  if (place.matches(ROWS)) return place.closest('[aria-activedescendant]') ?? place;
  const heading = [...place.querySelectorAll(HEADINGS)].find(isVisible);
  return heading ?? (place.matches(SCREENS) ? place : null);
}

function rest(places: readonly Element[]): void {
  // Of a dialog that is open, only what is in it.
  const shown = places.filter(place => document.activeElement?.contains(place) && isVisible(place));
  for (const place of shown) {
    const landing = landingIn(place);
    if (!(landing instanceof HTMLElement)) continue;
    if (!landing.hasAttribute('tabindex')) {
      landing.tabIndex = -1;
      landing.addEventListener('blur', () => landing.removeAttribute('tabindex'), { once: true });
    }
    restingPlace = landing;
    landing.focus({ preventScroll: true }); // the user may be scrolling: a long list drops rows out of sight
    return;
  }
}

const isGone = (control: Element) => !control.isConnected || !isVisible(control) || control.matches(':disabled');

/**
 * When a control goes or is switched off while it has the focus, the next row gets it, or else the heading of the section. It is
 * never a button, which the rest of a long press would run too. Whatever returns the focus itself comes first, or takes it over
 * later. The returned function stops this.
 */
export function watchLostFocus(): () => void {
  /** The last control that had the focus outside all menus and dialogs. They return it there, unless they took that away. */
  let outside = { control: document.body as Element, places: [] as Element[] };

  /** A menu that the mouse opens gets the focus, but its button never had it. */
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
