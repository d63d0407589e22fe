import { useState, type ComponentProps, type ReactNode } from 'react';
import { Check, ChevronsUpDown } from 'lucide-react';
import { Select as Radix } from 'radix-ui';
import { cx } from './cx.js';
import { fieldBox, fieldSizes, quietBox } from './field-look.js';
import { useField } from './field.js';
import { menuBox, menuRow, menuRowStates } from './menu-look.js';
import { Spinner } from './spinner.js';

export interface Option {
  value: string;
  label: ReactNode;
  disabled?: boolean;
}

export interface SelectProps extends Omit<ComponentProps<'button'>, 'value' | 'onChange'> {
  options: readonly Option[];
  value: string | undefined;
  onChange: (value: string) => void;
  placeholder?: ReactNode;
  /** Stands before the choice and says what it is about: "Group by". */
  prefix?: string;
  size?: keyof typeof fieldSizes;
  /** Without a box until pointed at: property rows, toolbars. */
  quiet?: boolean;
  /** The choice is being saved: it keeps the focus and does not open. */
  busy?: boolean;
}

/** One of a handful. From about ten choices on, or where they need searching, use Combobox. */
export function Select({
  options,
  value,
  onChange,
  placeholder = 'Select',
  prefix,
  size = 'md',
  quiet,
  busy = false,
  disabled,
  className,
  ...props
}: SelectProps) {
  const [open, setOpen] = useState(false);
  return (
    <Radix.Root
      value={value ?? ''}
      onValueChange={onChange}
      disabled={disabled ?? false}
      open={open}
      onOpenChange={next => setOpen(next && !busy)}
    >
      <Radix.Trigger
        aria-disabled={busy || undefined}
        aria-busy={busy || undefined}
        {...useField()}
        {...props}
        className={cx(
          'group field-width inline-flex items-center gap-1.5 px-2 text-left data-placeholder:text-muted-foreground',
          quiet ? quietBox : fieldBox,
          fieldSizes[size],
          className,
        )}
      >
        <span className="min-w-0 flex-1 truncate">
          {prefix && <span className="text-muted-foreground">{prefix}&nbsp;</span>}
          <Radix.Value placeholder={placeholder}>{options.find(option => option.value === value)?.label}</Radix.Value>
        </span>
        {busy ? (
          <Spinner className="size-3 text-muted-foreground" />
        ) : (
          <ChevronsUpDown
            className={cx('size-3 text-muted-foreground', quiet && 'invisible group-hover:visible group-focus-visible:visible')}
          />
        )}
      </Radix.Trigger>
      {/* Hundreds of these stand in a table. Closed, the options cost nothing, and a letter typed on one changes nothing. */}
      {open && (
        <Radix.Portal>
          <Radix.Content
            position="popper"
            sideOffset={4}
            collisionPadding={8}
            className={cx(
              menuBox,
              'max-h-[min(360px,var(--radix-select-content-available-height))] min-w-(--radix-select-trigger-width)',
            )}
          >
            <Radix.Viewport>
              {options.map(option => (
                <Radix.Item
                  key={option.value}
                  value={option.value}
                  disabled={option.disabled ?? false}
                  className={cx(menuRow, menuRowStates, 'pr-7')}
                >
                  <Radix.ItemText>{option.label}</Radix.ItemText>
                  <Radix.ItemIndicator className="absolute right-2">
                    <Check />
                  </Radix.ItemIndicator>
                </Radix.Item>
              ))}
            </Radix.Viewport>
          </Radix.Content>
        </Radix.Portal>
      )}
    </Radix.Root>
  );
}
