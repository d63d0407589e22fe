import type { ComponentProps } from 'react';
import { Search } from 'lucide-react';
import { Command as Cmdk } from 'cmdk';
import { cx } from './cx.js';
import { menuIcon, menuRow, menuSeparator } from './menu-look.js';

/**
 * The library reports to screen readers which option Enter takes only after an arrow key, and no longer after a search has
 * changed the options. After a search in a scrolled list, it also leaves that option out of sight.
 */
function tellMarkedOption(root: HTMLDivElement) {
  const syncMarkedOption = () => {
    const marked = root.querySelector('[role="option"][aria-selected="true"]');
    const field = root.querySelector('input');
    const id = marked?.id ?? '';
    if (field && field.getAttribute('aria-activedescendant') !== id) field.setAttribute('aria-activedescendant', id);
    if (!marked?.matches(':hover')) marked?.scrollIntoView({ block: 'nearest' }); // nothing moves under the pointer
  };
  const changes = new MutationObserver(syncMarkedOption);
  changes.observe(root, { subtree: true, childList: true, attributeFilter: ['aria-selected', 'aria-activedescendant'] });
  syncMarkedOption();
  return () => changes.disconnect();
}

export interface CommandProps extends ComponentProps<typeof Cmdk> {
  /** The name of the search box. */
  label: string;
}

/** A search box over a list of things to do or to pick: palettes, launchers, long choices. */
export const Command = ({ className, ...props }: CommandProps) => (
  // Ctrl with J, K, N and P belongs to the app's own shortcuts.
  <Cmdk
    ref={tellMarkedOption}
    vimBindings={false}
    className={cx('flex max-h-(--radix-popover-content-available-height) min-h-0 flex-col outline-none', className)}
    {...props}
  />
);

interface CommandInputProps extends ComponentProps<typeof Cmdk.Input> {
  /** Shown at the right end: that results are still loading, or why there are none. */
  note?: string | undefined;
}

export const CommandInput = ({ className, note, ...props }: CommandInputProps) => (
  <div className="flex h-9 flex-none items-center gap-2 border-b px-3 text-muted-foreground">
    <Search />
    <Cmdk.Input
      className={cx('h-full min-w-0 flex-1 bg-transparent text-base text-foreground outline-none', className)}
      {...props}
    />
    {note && (
      <span role="status" title={note} className="max-w-1/2 flex-none truncate text-xs">
        {note}
      </span>
    )}
  </div>
);

export const CommandList = ({ className, ...props }: ComponentProps<typeof Cmdk.List>) => (
  <Cmdk.List className={cx('max-h-[420px] scroll-py-1 overflow-y-auto p-1', className)} {...props} />
);

export const CommandGroup = ({ className, ...props }: ComponentProps<typeof Cmdk.Group>) => (
  <Cmdk.Group
    className={cx(
      '[&_[cmdk-group-heading]]:flex [&_[cmdk-group-heading]]:h-6 [&_[cmdk-group-heading]]:items-center [&_[cmdk-group-heading]]:px-2 [&_[cmdk-group-heading]]:text-xs [&_[cmdk-group-heading]]:font-medium [&_[cmdk-group-heading]]:text-muted-foreground',
      className,
    )}
    {...props}
  />
);

export const CommandItem = ({ className, ...props }: ComponentProps<typeof Cmdk.Item>) => (
  <Cmdk.Item
    className={cx(
      menuRow,
      menuIcon,
      'data-[selected=true]:bg-selected data-[disabled=true]:pointer-events-none data-[disabled=true]:opacity-45',
      className,
    )}
    {...props}
  />
);

export const CommandSeparator = ({ className, ...props }: ComponentProps<typeof Cmdk.Separator>) => (
  // A listbox may hold only options and groups.
  <Cmdk.Separator aria-hidden className={cx(menuSeparator, className)} {...props} />
);

/** Put it beside the CommandList: a listbox may contain only options and groups. */
export const CommandEmpty = ({ className, ...props }: ComponentProps<typeof Cmdk.Empty>) => (
  <Cmdk.Empty className={cx('px-3 pt-7 pb-5 text-center text-muted-foreground', className)} {...props} />
);
