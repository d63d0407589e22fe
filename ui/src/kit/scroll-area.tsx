import type { ComponentProps, RefObject } from 'react';
import { ScrollArea as Radix } from 'radix-ui';
import { cx } from './cx.js';

export interface ScrollAreaProps extends ComponentProps<'div'> {
  /** The element that scrolls. */
  viewportRef?: RefObject<HTMLDivElement | null>;
  viewportClassName?: string;
  /** For an area that handles keys: its name, its tabIndex and its handlers. */
  viewportProps?: Omit<ComponentProps<'div'>, 'ref' | 'className' | 'children'>;
}

export const ScrollArea = ({ viewportRef, className, viewportClassName, viewportProps, children, ...props }: ScrollAreaProps) => (
  <Radix.Root
    type="hover"
    scrollHideDelay={300}
    className={cx('relative min-h-0 overflow-hidden', className)}
    {...(props as object)}
  >
    <Radix.Viewport
      ref={viewportRef}
      data-scroller="" // marks the element that scrolls
      tabIndex={-1} // after a click into it, the keys scroll it
      role="group" // without a role, a screen reader would read all headings in it as its name
      {...(viewportProps as object)}
      className={cx('peer size-full outline-none [&>div]:block!', viewportClassName)}
    >
      {children}
    </Radix.Viewport>
    {/* The viewport's own focus ring would be under sticky headings. An active row has a ring, and one is enough. */}
    {viewportProps && !viewportProps['aria-activedescendant'] && (
      <span className="pointer-events-none absolute inset-0 z-30 hidden outline-2 -outline-offset-2 outline-ring peer-focus-visible:block" />
    )}
    <Radix.Scrollbar orientation="vertical" className="z-20 flex w-[11px] p-0.5 transition-colors hover:bg-hover">
      <Radix.Thumb className="flex-1 rounded-full bg-foreground/25 hover:bg-foreground/40" />
    </Radix.Scrollbar>
    <Radix.Scrollbar orientation="horizontal" className="z-10 flex h-2.5 flex-col p-0.5 transition-colors hover:bg-hover">
      <Radix.Thumb className="flex-1 rounded-full bg-foreground/25 hover:bg-foreground/40" />
    </Radix.Scrollbar>
  </Radix.Root>
);
