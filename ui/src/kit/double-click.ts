const CONTROL = 'button, a, [role^=menuitem], [role=option], [role=checkbox]';
/** Where it is usual to click several away in a row, or where a double click opens the row that was clicked first. */
const EXEMPT = '[role=tablist], tr[aria-selected]';

/**
 * When the first half of a double click moves its button or gives it another task, the second would hit whatever has come in its
 * place: the next row of a list, the stop of what was just started, or something below a menu that has closed. So it is dropped.
 */
export function keepDoubleClickInPlace(): () => void {
  let clicked: { control: Element; name: string | null } | null = null;
  const onClick = (event: MouseEvent) => {
    if (event.detail === 0) return; // a key, or the click that a label passes on to its checkbox
    const control = (event.target as Element).closest(CONTROL);
    const name = control?.getAttribute('aria-label') ?? null;
    if (event.detail < 2 || !clicked || (control === clicked.control && name === clicked.name)) {
      clicked = control && !control.closest(EXEMPT) ? { control, name } : null;
      return;
    }
    event.preventDefault();
    event.stopPropagation();
  };
  window.addEventListener('click', onClick, { capture: true });
  return () => window.removeEventListener('click', onClick, { capture: true });
}
