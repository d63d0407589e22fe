import type { ComponentProps, ReactNode } from 'react';
import { Check, ChevronRight } from 'lucide-react';
import type { DropdownMenu } from 'radix-ui';
import { cx } from './cx.js';
import { keepMovedFocus } from './focus-return.js';
import { KeyHint } from './key-hint.js';
import { menuBox, menuIcon, menuLabel, menuRow, menuRowStates, menuSeparator } from './menu-look.js';

type Parts = typeof DropdownMenu;

interface RowExtras {
  icon?: ReactNode;
  shortcut?: string | undefined;
  /** Small print at the right end. */
  hint?: ReactNode;
  /** Small print in a second line. */
  detail?: ReactNode;
}

const Tail = ({ hint, shortcut }: RowExtras) => (
  <>
    {hint && <span className="ml-auto pl-4 text-xs text-muted-foreground">{hint}</span>}
    {shortcut && <KeyHint keys={shortcut} className={cx('text-muted-foreground', !hint && 'ml-auto pl-4')} />}
  </>
);

const mark = (
  <span className="flex w-3.5 flex-none justify-center">
    <Check className="hidden in-data-[state=checked]:block" />
  </span>
);

/** A drop-down menu and a context menu differ only in what opens them. */
export function menuParts(menu: Parts) {
  const row = cx(menuRow, menuRowStates);
  return {
    Content: ({ className, ...props }: ComponentProps<Parts['Content']>) => (
      <menu.Portal>
        <menu.Content
          sideOffset={4}
          collisionPadding={8}
          onCloseAutoFocus={keepMovedFocus}
          className={cx(
            menuBox,
            'min-w-44 max-h-[var(--radix-dropdown-menu-content-available-height,var(--radix-context-menu-content-available-height))]',
            className,
          )}
          {...props}
        />
      </menu.Portal>
    ),
    Item: ({
      icon,
      shortcut,
      hint,
      danger,
      className,
      children,
      ...props
    }: ComponentProps<Parts['Item']> & Omit<RowExtras, 'detail'> & { danger?: boolean }) => (
      <menu.Item className={cx(row, danger ? 'text-destructive' : menuIcon, className)} {...props}>
        {icon}
        <span className="truncate">{children}</span>
        <Tail hint={hint} shortcut={shortcut} />
      </menu.Item>
    ),
    CheckItem: ({
      icon,
      hint,
      className,
      children,
      ...props
    }: ComponentProps<Parts['CheckboxItem']> & Pick<RowExtras, 'icon' | 'hint'>) => (
      <menu.CheckboxItem className={cx(row, className)} {...props}>
        {mark}
        {icon}
        <span className="truncate">{children}</span>
        <Tail hint={hint} />
      </menu.CheckboxItem>
    ),
    RadioGroup: menu.RadioGroup,
    RadioItem: ({
      hint,
      detail,
      className,
      children,
      ...props
    }: ComponentProps<Parts['RadioItem']> & Pick<RowExtras, 'hint' | 'detail'>) => (
      <menu.RadioItem className={cx(row, Boolean(detail) && 'h-11!', className)} {...props}>
        {mark}
        <span className="truncate">
          {children}
          {detail && <span className="block truncate text-sm text-muted-foreground">{detail}</span>}
        </span>
        <Tail hint={hint} />
      </menu.RadioItem>
    ),
    Sub: menu.Sub,
    SubTrigger: ({ icon, className, children, ...props }: ComponentProps<Parts['SubTrigger']> & Pick<RowExtras, 'icon'>) => (
      <menu.SubTrigger className={cx(row, menuIcon, className)} {...props}>
        {icon}
        <span className="truncate">{children}</span>
        <ChevronRight className="-mr-1 ml-auto" />
      </menu.SubTrigger>
    ),
    SubContent: ({ className, ...props }: ComponentProps<Parts['SubContent']>) => (
      <menu.Portal>
        <menu.SubContent
          sideOffset={2}
          alignOffset={-4}
          collisionPadding={8}
          className={cx(menuBox, 'min-w-44', className)}
          {...props}
        />
      </menu.Portal>
    ),
    Label: ({ className, ...props }: ComponentProps<Parts['Label']>) => (
      <menu.Label className={cx(menuLabel, className)} {...props} />
    ),
    Separator: ({ className, ...props }: ComponentProps<Parts['Separator']>) => (
      <menu.Separator className={cx(menuSeparator, className)} {...props} />
    ),
  };
}
