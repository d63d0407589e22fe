const CONTROL = 'button, a, [role^=menuitem], [role=option], [role=checkbox]';
/** Where it is usual to click several away in a row. */
const EXEMPT = '[role=tablist]';

/**
 * When the first half of a double click takes its button away, the second would hit whatever has come in its place: the next row of
 * a list, the stop of what was just started, or something below a menu that has closed. So it is dropped.
 */
export function keepDoubleClickInPlace(): () => void {
  let clicked: Element | null = null;
  const onClick = (event: MouseEvent) => {
    if (event.detail < 2 || !clicked || clicked.isConnected) {
      const control = (event.target as Element).closest(CONTROL);
      clicked = control?.closest(EXEMPT) ? null : control;
      return;
    }
    event.preventDefault();
    event.stopPropagation();
  };
  window.addEventListener('click', onClick, { capture: true });
  return () => window.removeEventListener('click', onClick, { capture: true });
}
