import { useId, useImperativeHandle, useRef, useState, type ComponentProps, type ReactNode, type Ref } from 'react';
import { Check } from 'lucide-react';
import { Select as Radix } from 'radix-ui';
import { cx } from './cx.js';
import { fieldBox, fieldSizes, quietBox } from './field-look.js';
import { useField } from './field.js';
import { focusIfLost } from './focus-return.js';
import { menuBox, menuRow, menuRowStates } from './menu-look.js';
import { useOpenEditor } from './open-editors.js';
import { Popover, PopoverAnchor, PopoverContent } from './popover.js';
import { SearchList, type Option, type SearchListProps } from './search-list.js';
import { Spinner } from './spinner.js';

export type { Option };

/** From this many choices on, one is found by typing. */
export const SEARCHED_FROM = 11;

type Choices = Pick<SearchListProps, 'options' | 'value' | 'searchPlaceholder' | 'emptyText' | 'onSearch'>;

export interface SelectProps extends Omit<ComponentProps<'button'>, 'value' | 'onChange'>, Choices {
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

const OPEN_KEYS = ['Enter', ' ', 'ArrowDown', 'ArrowUp'];

/** Makes the button the anchor of the list, which opens beside it and returns the focus to it. */
function OpenedBy({ button, ref }: { button: HTMLButtonElement; ref?: Ref<HTMLButtonElement> }) {
  useImperativeHandle(ref, () => button, [button]);
  return null;
}

interface ListProps extends Choices {
  /** The list opens beside this button. */
  button: HTMLButtonElement;
  id: string;
  onChange: (value: string) => void;
  onClose: () => void;
  /** Returns the focus to the button. */
  onCloseAutoFocus: (event: Event) => void;
}

const ShortList = ({ button, id, options, value, onChange, onClose, onCloseAutoFocus }: ListProps) => (
  <Radix.Root open value={value ?? ''} onValueChange={onChange} onOpenChange={next => next || onClose()}>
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

const LongList = ({ button, id, onChange, onClose, onCloseAutoFocus, ...choices }: ListProps) => (
  <Popover open modal onOpenChange={next => next || onClose()}>
    <PopoverAnchor virtualRef={{ current: button }} />
    <PopoverContent
      id={id}
      aria-label={button.ariaLabel ?? choices.searchPlaceholder ?? 'Search'}
      onCloseAutoFocus={onCloseAutoFocus}
      className="w-(--radix-popover-trigger-width) min-w-64"
    >
      <SearchList
        {...choices}
        onChoose={next => {
          onClose();
          if (next !== choices.value) onChange(next);
        }}
      />
    </PopoverContent>
  </Popover>
);

/** One of several. A long list can be searched. */
export function Select({
  options,
  value,
  onChange,
  placeholder = 'Select',
  prefix,
  size = 'md',
  quiet,
  busy = false,
  searchPlaceholder,
  emptyText,
  onSearch,
  className,
  ...props
}: SelectProps) {
  /** The list that is open, which stays the same kind when its choices come late. */
  const [opened, setOpened] = useState<{ by: HTMLButtonElement; List: typeof ShortList } | null>(null);
  const button = useRef<HTMLButtonElement>(null);
  const byMouse = useRef(false);
  useOpenEditor(opened !== null);
  const listId = useId();
  const chosen = options.find(option => option.value === value);
  const isSearched = onSearch !== undefined || options.length >= SEARCHED_FROM;
  const open = () => {
    if (busy || opened || !button.current) return;
    setOpened({ by: button.current, List: isSearched ? LongList : ShortList });
    onSearch?.('');
  };
  return (
    <>
      <button
        ref={button}
        type="button"
        role="combobox"
        aria-haspopup={isSearched ? 'dialog' : 'listbox'}
        aria-expanded={opened !== null}
        aria-controls={opened ? listId : undefined}
        aria-disabled={busy || undefined}
        aria-busy={busy || undefined}
        data-state={opened ? 'open' : 'closed'}
        onPointerDown={event => {
          if (event.button !== 0 || event.ctrlKey || event.pointerType !== 'mouse') return;
          event.preventDefault(); // the list takes the focus
          byMouse.current = true;
          open();
        }}
        onClick={open}
        onKeyDown={event => {
          if (!OPEN_KEYS.includes(event.key)) return;
          event.preventDefault();
          byMouse.current = false;
          open();
        }}
        {...useField()}
        {...props}
        className={cx(
          'field-width relative pr-6.5 pl-2 text-left whitespace-nowrap mark-chevrons',
          !chosen?.content && 'truncate', // other contents cut their own text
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
      {opened && (
        <opened.List
          button={opened.by}
          id={listId}
          options={options}
          value={value}
          searchPlaceholder={searchPlaceholder}
          emptyText={emptyText}
          onSearch={onSearch}
          onChange={onChange}
          onClose={() => setOpened(null)}
          // The browser shows a ring after every focus set by script; whoever chose with the mouse needs none.
          onCloseAutoFocus={event => {
            event.preventDefault();
            focusIfLost(opened.by, { preventScroll: true, focusVisible: !byMouse.current });
          }}
        />
      )}
    </>
  );
}
