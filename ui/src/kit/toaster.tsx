import type { FocusEvent, MouseEvent } from 'react';
import { CircleAlert, CircleCheck, Info, TriangleAlert } from 'lucide-react';
import { Toaster as Sonner } from 'sonner';
import { cx } from './cx.js';
import { Spinner } from './spinner.js';

export { toast } from 'sonner';

/** For a toast that is too long to be read in passing. */
export const UNTIL_DISMISSED = { duration: Infinity, cancel: { label: 'Dismiss', onClick: () => {} } };

/**
 * When the focus leaves the toasts, or some time after the last one has gone, the library returns it to where it came from. This
 * suits its own shortcut, which focuses the list of toasts. But Tab would never get past a toast, and after a click the late
 * return would close what the user has opened since. So the library does not learn that a single toast has the focus.
 */
function hideFocus(event: FocusEvent) {
  if (event.target.matches('[data-sonner-toaster] *')) event.stopPropagation();
}

/** A toast's button is about to disappear, so a click on it does not focus it. */
function leaveFocus(event: MouseEvent) {
  if ((event.target as Element).closest('button')) event.preventDefault();
}

/**
 * An error may cover the button that the user wants to press again, and stays while the pointer is on it. So a click closes it,
 * and those behind it with the same text. A toast does not know its id, so this clicks the library's hidden close button.
 */
function closeClicked(event: MouseEvent) {
  const target = event.target as Element;
  const clicked = target.closest('[data-sonner-toast]:not(:has([data-button]))');
  const isDrag = !getSelection()!.isCollapsed; // the user selects text
  if (!clicked || isDrag || target.matches('[data-close-button]')) return;
  for (const toast of clicked.parentElement!.children) {
    if (toast.textContent === clicked.textContent) toast.querySelector<HTMLElement>('[data-close-button]')?.click();
  }
}

/**
 * For what is shown above the anchor --under-toasts. The browser knows how far the pane around it is scrolled only for an
 * element's own anchor. Without this, the toasts would be below the window.
 */
export const onAnchor = '[position-anchor:--under-toasts] [position-visibility:always]';

/**
 * Once per page. A toast reports the result of something that is no longer in sight; an error in sight is shown where it
 * happened. Toasts are stacked above the element with the anchor name --under-toasts in their corner.
 */
export function Toaster() {
  return (
    <div className="contents" onFocusCapture={hideFocus} onMouseDownCapture={leaveFocus} onClick={closeClicked}>
      <Sonner
        position="bottom-right"
        className={cx('pointer-events-auto font-sans!', onAnchor)} // they can also be clicked while a dialog is open
        gap={8}
        closeButton
        offset={{ right: 16, bottom: 'calc(anchor(--under-toasts top, 8px) + 8px)' }}
        icons={{
          success: <CircleCheck className="text-ok" />,
          error: <CircleAlert className="text-destructive" />,
          warning: <TriangleAlert className="text-warning" />,
          info: <Info className="text-info" />,
          loading: <Spinner />,
        }}
        toastOptions={{
          unstyled: true,
          classNames: {
            // A toast behind another gets that one's height, and its text would stick out below. A toast that only reports a
            // success may cover the next button, so it lets clicks through.
            toast:
              'data-[type=success]:not-has-[[data-button]]:pointer-events-none! flex w-[356px] items-start gap-2.5 rounded-lg bg-raised px-3 py-2.5 text-base text-raised-foreground shadow-float data-[expanded=false]:data-[front=false]:*:opacity-0',
            closeButton: 'hidden', // `closeClicked` presses it
            icon: 'flex h-5 flex-none items-center',
            loader: 'static! transform-none!', // in the icon's place, not in the middle of the toast
            // After a long reason, the text below it stays in sight: what it is about, or what was not saved.
            content: 'min-w-0 flex-1 whitespace-pre-line *:max-h-[30vh] *:overflow-y-auto',
            description: 'text-sm text-muted-foreground',
            actionButton: 'flex-none rounded-sm px-1.5 font-medium hover:bg-hover',
            cancelButton: 'flex-none rounded-sm px-1.5 text-muted-foreground hover:bg-hover',
          },
        }}
      />
    </div>
  );
}
