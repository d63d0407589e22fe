import { useId, useImperativeHandle, useRef, useState, type ComponentProps, type ReactNode, type Ref } from 'react';
import { flushSync } from 'react-dom';
import { Check } from 'lucide-react';
import { Select as Radix } from 'radix-ui';
import { Command, CommandEmpty, CommandInput, CommandItem, CommandList } from './command.js';
import { cx } from './cx.js';
import { fieldBox, fieldSizes, quietBox } from './field-look.js';
import { useField } from './field.js';
import { focusIfLost } from './focus-return.js';
import { menuBox, menuRow, menuRowStates } from './menu-look.js';
import { useOpenEditor } from './open-editors.js';
import { Popover, PopoverAnchor, PopoverContent } from './popover.js';
import { Spinner } from './spinner.js';

export interface Option {
  value: string;
  /** The text by which typing finds the option. It is shown unless `content` is given. */
  label: string;
  content?: ReactNode;
  disabled?: boolean;
}

interface Search {
  label: string;
  /** Called with what is typed, and with an empty text when the list opens. */
  onType: (text: string) => void;
  /** Shown in place of the options when there are none. */
  note: string | undefined;
}

export interface SelectProps extends Omit<ComponentProps<'button'>, 'value' | 'onChange'> {
  options: readonly Option[];
  value: string | undefined;
  onChange: (value: string) => void;
  /** For options that a server finds. */
  search?: Search;
  placeholder?: ReactNode;
  /** Text before the choice that says what it is about: "Group by". */
  prefix?: string;
  size?: keyof typeof fieldSizes;
  /** Shows its box only when pointed at, for property rows and toolbars. */
  quiet?: boolean;
  /** The choice is being saved: it keeps the focus and does not open. */
  busy?: boolean;
}

const OPEN_KEYS = ['Enter', ' ', 'ArrowDown', 'ArrowUp'];

/** Makes the button the anchor of the list, which opens beside it and returns the focus to it. */
function OpenedBy({ button, ref }: { button: HTMLButtonElement; ref?: Ref<HTMLButtonElement> }) {
  useImperativeHandle(ref, () => button, [button]);
  return null;
}

interface ListProps extends Pick<SelectProps, 'options' | 'value' | 'onChange'> {
  /** The list opens beside this button. */
  button: HTMLButtonElement;
  id: string;
  onClose: () => void;
  /** Returns the focus to the button. */
  onCloseAutoFocus: (event: Event) => void;
}

const PlainList = ({ button, id, options, value, onChange, onClose, onCloseAutoFocus }: ListProps) => (
  <Radix.Root
    open
    value={value ?? ''}
    onValueChange={chosen => {
      onClose(); // the choice may disable or remove the button, and Tab then leads on from there only if it had the focus
      onChange(chosen);
    }}
    onOpenChange={next => next || onClose()}
  >
    <Radix.Trigger asChild>
      <OpenedBy button={button} />
    </Radix.Trigger>
    <Radix.Portal>
      <Radix.Content
        id={id}
        position="popper"
        sideOffset={4}
        collisionPadding={8}
        onCloseAutoFocus={onCloseAutoFocus}
        onKeyDown={event => {
          if (event.key === 'Enter') event.preventDefault(); // it would press the button, which has the focus by now
        }}
        className={cx(
          menuBox,
          'max-h-[min(360px,var(--radix-select-content-available-height))] min-w-(--radix-select-trigger-width)',
        )}
      >
        {/* The box around this scrolls, as this would scroll without a scroll bar. */}
        <Radix.Viewport className="overflow-visible!">
          {options.map(option => (
            <Radix.Item
              key={option.value}
              value={option.value}
              textValue={option.label}
              disabled={option.disabled ?? false}
              className={cx(menuRow, menuRowStates, 'pr-7')}
            >
              <span className="min-w-0 truncate">
                <Radix.ItemText>{option.content ?? option.label}</Radix.ItemText>
              </span>
              <Radix.ItemIndicator className="absolute right-2">
                <Check />
              </Radix.ItemIndicator>
            </Radix.Item>
          ))}
        </Radix.Viewport>
      </Radix.Content>
    </Radix.Portal>
  </Radix.Root>
);

const SearchedList = ({
  search,
  button,
  id,
  options,
  value,
  onChange,
  onClose,
  onCloseAutoFocus,
}: ListProps & { search: Search }) => (
  <Popover open modal onOpenChange={next => next || onClose()}>
    <PopoverAnchor virtualRef={{ current: button }} />
    <PopoverContent
      id={id}
      aria-label={search.label}
      onCloseAutoFocus={onCloseAutoFocus}
      className="w-(--radix-popover-trigger-width) min-w-64"
    >
      <Command label={search.label} defaultValue={value ?? ''} shouldFilter={false}>
        <CommandInput placeholder={search.label} onValueChange={search.onType} />
        <CommandEmpty>{search.note}</CommandEmpty>
        <CommandList className="max-h-72!">
          {options.map(option => (
            <CommandItem
              key={option.value}
              value={option.value}
              onSelect={() => {
                onClose();
                if (option.value !== value) onChange(option.value);
              }}
            >
              <span className="min-w-0 flex-1 truncate text-left">{option.label}</span>
              {option.value === value && <Check />}
            </CommandItem>
          ))}
        </CommandList>
      </Command>
    </PopoverContent>
  </Popover>
);

/** One of several. */
export function Select({
  options,
  value,
  onChange,
  placeholder = 'Select',
  prefix,
  size = 'md',
  quiet,
  busy = false,
  search,
  className,
  ...props
}: SelectProps) {
  const [opened, setOpened] = useState<{ by: HTMLButtonElement; withKeys: boolean } | null>(null);
  const button = useRef<HTMLButtonElement>(null);
  useOpenEditor(opened !== null);
  const listId = useId();
  const chosen = options.find(option => option.value === value);
  const open = (withKeys: boolean) => {
    if (busy || opened || !button.current) return;
    setOpened({ by: button.current, withKeys });
    search?.onType('');
  };
  // The browser would show a focus ring after every focus by script, even when the user has chosen with the mouse.
  const returnFocus = () => focusIfLost(opened?.by, { preventScroll: true, focusVisible: opened?.withKeys ?? false });
  const list = opened && {
    button: opened.by,
    id: listId,
    options,
    value,
    onChange,
    onClose() {
      flushSync(() => setOpened(null));
      returnFocus(); // at once, as Tab may follow the choice within milliseconds
    },
    // This comes later, when a click beside the list has taken the focus from the button again.
    onCloseAutoFocus: (event: Event) => {
      event.preventDefault();
      returnFocus();
    },
  };
  return (
    <>
      <button
        ref={button}
        type="button"
        role="combobox"
        aria-haspopup={search ? 'dialog' : 'listbox'}
        aria-expanded={opened !== null}
        aria-controls={opened ? listId : undefined}
        aria-disabled={busy || undefined}
        aria-busy={busy || undefined}
        data-state={opened ? 'open' : 'closed'}
        onPointerDown={event => {
          if (event.button !== 0 || event.ctrlKey || event.pointerType !== 'mouse') return;
          event.preventDefault(); // the list takes the focus
          open(false);
        }}
        onClick={() => open(false)}
        onKeyDown={event => {
          if (!OPEN_KEYS.includes(event.key)) return;
          event.preventDefault();
          open(true);
        }}
        {...useField()}
        {...props}
        className={cx(
          'field-width relative pr-6.5 pl-2 text-left whitespace-nowrap mark-chevrons',
          !chosen?.content && 'truncate', // `content` cuts its own text
          quiet ? `hover:mark focus-visible:mark data-[state=open]:mark ${quietBox}` : `mark ${fieldBox}`,
          !chosen && 'text-muted-foreground',
          fieldSizes[size],
          className,
        )}
      >
        {prefix && <span className="text-muted-foreground">{prefix}&nbsp;</span>}
        {chosen ? (chosen.content ?? chosen.label) : placeholder}
        {busy && <Spinner className="absolute top-[calc(50%-6px)] right-2 size-3 text-muted-foreground" />}
      </button>
      {/* A table holds hundreds of selects, so the list is mounted only while it is open. */}
      {list && (search ? <SearchedList search={search} {...list} /> : <PlainList {...list} />)}
    </>
  );
}
