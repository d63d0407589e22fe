import type { FocusEvent, MouseEvent } from 'react';
import { CircleAlert, CircleCheck, Info, TriangleAlert } from 'lucide-react';
import { Toaster as Sonner } from 'sonner';
import { cx } from './cx.js';
import { Spinner } from './spinner.js';

export { toast } from 'sonner';

/** For a toast that tells more than can be read in passing. */
export const UNTIL_DISMISSED = { duration: Infinity, cancel: { label: 'Dismiss', onClick: () => {} } };

/**
 * The library sends the focus back to where it came from, when it leaves the toasts or some time after the last one has gone.
 * That suits its own shortcut, which focuses the list. But Tab would never get past a toast, and after a click the late return
 * would close whatever the user has opened since. So the library is not told when a single toast gets the focus.
 */
function hideFocus(event: FocusEvent) {
  if (event.target.matches('[data-sonner-toaster] *')) event.stopPropagation();
}

/** A toast's button is about to disappear, so a click on it leaves the focus where it is. */
function leaveFocus(event: MouseEvent) {
  if ((event.target as Element).closest('button')) event.preventDefault();
}

/**
 * A failure may lie over the very button that is pressed again, and stays for as long as the pointer is on it. So a click closes it,
 * together with those behind it that say the same. A toast does not tell its id, but it has the library's close button, out of sight.
 */
function closeClicked(event: MouseEvent) {
  const target = event.target as Element;
  const clicked = target.closest('[data-sonner-toast]:not(:has([data-button]))');
  const isDrag = !getSelection()!.isCollapsed; // it selects the text
  if (!clicked || isDrag || target.matches('[data-close-button]')) return;
  for (const toast of clicked.parentElement!.children) {
    if (toast.textContent === clicked.textContent) toast.querySelector<HTMLElement>('[data-close-button]')?.click();
  }
}

/**
 * For what lies on top of the anchor --under-toasts. Only of an element's own anchor does the browser know how far the pane around
 * it is scrolled; the toasts would lie below the window.
 */
export const onAnchor = '[position-anchor:--under-toasts] [position-visibility:always]';

/**
 * Once per page. A toast tells how something ended that is no longer in sight; errors in sight stay where they happened.
 * Toasts stack on top of what has the anchor name --under-toasts in their corner.
 */
export function Toaster() {
  return (
    <div className="contents" onFocusCapture={hideFocus} onMouseDownCapture={leaveFocus} onClick={closeClicked}>
      <Sonner
        position="bottom-right"
        className={cx('pointer-events-auto font-sans!', onAnchor)} // also beside an open dialog, which takes them from the page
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
            // A toast behind another gets that one's height, and its text would stick out below. One that only tells of a success may
            // lie over the next button, and lets the pointer through.
            toast:
              'data-[type=success]:not-has-[[data-button]]:pointer-events-none! flex w-[356px] items-start gap-2.5 rounded-lg bg-raised px-3 py-2.5 text-base text-raised-foreground shadow-float data-[expanded=false]:data-[front=false]:*:opacity-0',
            closeButton: 'hidden', // `closeClicked` presses it
            icon: 'flex h-5 flex-none items-center',
            loader: 'static! transform-none!', // in the icon's place, not in the middle of the toast
            content: 'min-w-0 flex-1 whitespace-pre-line',
            description: 'text-sm text-muted-foreground',
            actionButton: 'flex-none rounded-sm px-1.5 font-medium hover:bg-hover',
            cancelButton: 'flex-none rounded-sm px-1.5 text-muted-foreground hover:bg-hover',
          },
        }}
      />
    </div>
  );
}
