const CONTROL = 'button, a, [role^=menuitem], [role=option], [role=checkbox]';
/** In these, users click several controls in a row, or a double click opens the row that was clicked first. */
const EXEMPT = '[role=tablist], tr[aria-selected]';
/** In these, the second click selects the word below the pointer, as in a title that the first click has turned into a field. */
const TEXT = 'input, textarea, [contenteditable=true]';
const DOUBLE_CLICK_MS = 500;
const DOUBLE_CLICK_PX = 5;

/** A label passes its clicks on to its checkbox. */
const controlAt = (target: EventTarget | null) => {
  const element = target as Element;
  return (element.closest('label')?.control ?? element).closest(CONTROL);
};
const nameOf = (control: Element | null) => control && `${control.getAttribute('aria-label')} ${control.textContent}`;

/**
 * When the first click of a double click moves its button or changes what it does, the second would hit something else: the next
 * row of a list, a stop button, or something behind a menu that has closed. So the second click is dropped.
 */
export function keepDoubleClickInPlace(): () => void {
  let clicked: { control: Element; name: string | null; by: MouseEvent } | null = null;
  // A menu opens as soon as its button is pressed, before the click that would show whether this is a double click.
  const onPress = (event: PointerEvent) => {
    const button = (event.target as Element).closest('[aria-haspopup=menu]');
    if (!clicked || !button || button === clicked.control) return;
    const { by } = clicked;
    const isNear = Math.hypot(event.clientX - by.clientX, event.clientY - by.clientY) < DOUBLE_CLICK_PX;
    if (isNear && event.timeStamp - by.timeStamp < DOUBLE_CLICK_MS) event.stopPropagation();
  };
  const hitsOther = ({ target, detail }: MouseEvent): boolean => {
    const control = controlAt(target);
    return detail > 1 && clicked !== null && (control !== clicked.control || nameOf(control) !== clicked.name);
  };
  const onMouseDown = (event: MouseEvent) => {
    const isInText = (event.target as Element).closest(TEXT);
    if (!isInText && hitsOther(event)) event.preventDefault(); // the focus stays in the field that the first click has opened
  };
  const onClick = (event: MouseEvent) => {
    if (event.detail === 0) return; // a key
    if (hitsOther(event)) {
      event.preventDefault();
      event.stopPropagation();
      return;
    }
    const control = controlAt(event.target);
    clicked = control && !control.closest(EXEMPT) ? { control, name: nameOf(control), by: event } : null;
  };
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  window.addEventListener('pointerdown', onPress, options);
  window.addEventListener('mousedown', onMouseDown, options);
  window.addEventListener('click', onClick, options);
  return () => listening.abort();
}
