/*
 * Gives the rows of the sidebar one look: a class string that menu triggers can use directly, and
 * a button built on it with an icon, a truncated label and an optional trailing part.
 */
import type { ComponentProps, ReactNode } from 'react';
import { cx } from '../../kit/cx.js';

export const sidebarRow =
  'flex h-7 w-full flex-none items-center gap-2 rounded-md px-2 text-left transition-colors focus-inset select-none hover:bg-hover data-[state=open]:bg-selected';

export interface SidebarEntryProps extends ComponentProps<'button'> {
  icon: ReactNode;
  /** Whether the view that the entry opens is the active one. */
  current?: boolean;
  trailing?: ReactNode;
}

/**
 * The remaining props are spread last, so a className from the caller replaces the classes of the
 * row and is not merged with them.
 */
export const SidebarEntry = ({ icon, current = false, trailing, children, ...props }: SidebarEntryProps) => (
  <button
    type="button"
    aria-current={current ? 'page' : undefined}
    className={cx(sidebarRow, current ? 'bg-selected [&>.lucide]:text-link' : '[&>.lucide]:text-muted-foreground')}
    {...props}
  >
    {icon}
    <span dir="auto" className="min-w-0 flex-1 truncate text-left">
      {children}
    </span>
    {trailing}
  </button>
);
