import type { ComponentProps } from 'react';
import { Popover as Radix } from 'radix-ui';
import { cx } from './cx.js';

/** The plane of everything that opens over the page. Over the title bar, a click on it would otherwise move the window. */
export const floating =
  '[app-region:no-drag] z-50 rounded-lg bg-raised text-raised-foreground shadow-float outline-none data-[state=open]:animate-appear';

export const Popover = Radix.Root;
export const PopoverTrigger = Radix.Trigger;

export function PopoverContent({ className, ...props }: ComponentProps<typeof Radix.Content>) {
  return (
    <Radix.Portal>
      <Radix.Content sideOffset={4} collisionPadding={8} align="start" className={cx(floating, className)} {...props} />
    </Radix.Portal>
  );
}
