import { useState, type ComponentProps, type ReactNode } from 'react';
import { Check, ChevronsUpDown } from 'lucide-react';
import { Command, CommandEmpty, CommandInput, CommandItem, CommandList } from './command.js';
import { cx } from './cx.js';
import { fieldBox, fieldSizes, quietBox } from './field-look.js';
import { useField } from './field.js';
import { Popover, PopoverContent, PopoverTrigger } from './popover.js';

export interface ComboboxOption {
  value: string;
  /** What is searched, and shown unless `content` says otherwise. */
  label: string;
  content?: ReactNode;
  hint?: string;
}

export interface ComboboxProps extends Omit<ComponentProps<'button'>, 'value' | 'onChange'> {
  options: readonly ComboboxOption[];
  value: string | undefined;
  onChange: (value: string) => void;
  placeholder?: string;
  searchPlaceholder?: string;
  emptyText?: string;
  /** Hears what is typed, for options that a server finds. Those are not filtered here. */
  onSearch?: (text: string) => void;
  size?: keyof typeof fieldSizes;
  quiet?: boolean;
}

/** One of many, found by typing. */
export function Combobox({
  options,
  value,
  onChange,
  placeholder = 'Select',
  searchPlaceholder = 'Search',
  emptyText = 'Nothing found.',
  onSearch,
  size = 'md',
  quiet,
  className,
  ...props
}: ComboboxProps) {
  const [open, setOpen] = useState(false);
  function toggle(next: boolean): void {
    setOpen(next);
    if (next) onSearch?.('');
  }
  const chosen = options.find(option => option.value === value);
  return (
    <Popover open={open} onOpenChange={toggle}>
      <PopoverTrigger
        role="combobox"
        aria-expanded={open}
        {...useField()}
        {...props}
        className={cx(
          'field-width inline-flex items-center gap-1.5 px-2 text-left',
          quiet ? quietBox : fieldBox,
          fieldSizes[size],
          className,
        )}
      >
        <span className={cx('min-w-0 flex-1 truncate', !chosen && 'text-muted-foreground')}>
          {chosen ? (chosen.content ?? chosen.label) : placeholder}
        </span>
        <ChevronsUpDown className="size-3 text-muted-foreground" />
      </PopoverTrigger>
      <PopoverContent aria-label={searchPlaceholder} className="w-(--radix-popover-trigger-width) min-w-56">
        <Command defaultValue={value ?? ''} shouldFilter={!onSearch}>
          <CommandInput placeholder={searchPlaceholder} onValueChange={text => onSearch?.(text)} />
          <CommandEmpty>{emptyText}</CommandEmpty>
          <CommandList className="max-h-72!">
            {options.map(option => (
              <CommandItem
                key={option.value}
                value={option.value}
                keywords={[option.label]}
                onSelect={() => {
                  onChange(option.value);
                  setOpen(false);
                }}
              >
                <span className="min-w-0 flex-1 truncate">{option.content ?? option.label}</span>
                {option.value === value ? (
                  <Check />
                ) : (
                  option.hint && <span className="text-xs text-muted-foreground">{option.hint}</span>
                )}
              </CommandItem>
            ))}
          </CommandList>
        </Command>
      </PopoverContent>
    </Popover>
  );
}
