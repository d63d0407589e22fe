import type { ComponentProps } from 'react';
import { Popover as Radix } from 'radix-ui';
import { cx } from './cx.js';
import { keepMovedFocus } from './focus-return.js';

/**
 * The look of everything that floats over the page. It must not be a drag region, or a click on it above the title bar would move
 * the window.
 */
export const floating =
  '[app-region:no-drag] z-50 rounded-lg bg-raised text-raised-foreground shadow-float outline-none data-[state=open]:animate-appear';

export const Popover = Radix.Root;
export const PopoverTrigger = Radix.Trigger;
/** For a popover whose button is no PopoverTrigger. */
export const PopoverAnchor = Radix.Anchor;

export function PopoverContent({ className, ...props }: ComponentProps<typeof Radix.Content>) {
  return (
    <Radix.Portal>
      <Radix.Content
        sideOffset={4}
        collisionPadding={8}
        align="start"
        onCloseAutoFocus={keepMovedFocus}
        className={cx(floating, className)}
        {...props}
      />
    </Radix.Portal>
  );
}
