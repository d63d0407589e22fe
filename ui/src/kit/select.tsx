import { useId, useImperativeHandle, useRef, useState, type ComponentProps, type ReactNode, type Ref } from 'react';
import { Check } from 'lucide-react';
import { Select as Radix } from 'radix-ui';
import { cx } from './cx.js';
import { fieldBox, fieldSizes, quietBox } from './field-look.js';
import { useField } from './field.js';
import { focusIfLost } from './focus-return.js';
import { menuBox, menuRow, menuRowStates } from './menu-look.js';
import { useOpenEditor } from './open-editors.js';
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

const OPEN_KEYS = ['Enter', ' ', 'ArrowDown', 'ArrowUp'];

/** Makes the button the anchor of the list, which opens beside it and returns the focus to it. */
function OpenedBy({ button, ref }: { button: HTMLButtonElement; ref?: Ref<HTMLButtonElement> }) {
  useImperativeHandle(ref, () => button, [button]);
  return null;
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
  className,
  ...props
}: SelectProps) {
  const [openedBy, setOpenedBy] = useState<HTMLButtonElement | null>(null);
  const button = useRef<HTMLButtonElement>(null);
  const byMouse = useRef(false);
  useOpenEditor(openedBy !== null);
  const listId = useId();
  const chosen = options.find(option => option.value === value);
  const open = () => setOpenedBy(busy ? null : button.current);
  return (
    <>
      <button
        ref={button}
        type="button"
        role="combobox"
        aria-haspopup="listbox"
        aria-expanded={openedBy !== null}
        aria-controls={openedBy ? listId : undefined}
        aria-disabled={busy || undefined}
        aria-busy={busy || undefined}
        data-state={openedBy ? 'open' : 'closed'}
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
          typeof chosen?.label !== 'object' && 'truncate', // other labels cut their own text
          quiet ? `hover:mark focus-visible:mark data-[state=open]:mark ${quietBox}` : `mark ${fieldBox}`,
          !chosen && 'text-muted-foreground',
          fieldSizes[size],
          className,
        )}
      >
        {prefix && <span className="text-muted-foreground">{prefix}&nbsp;</span>}
        {chosen?.label ?? placeholder}
        {busy && <Spinner className="absolute top-[calc(50%-6px)] right-2 size-3 text-muted-foreground" />}
      </button>
      {/* A table holds hundreds of selects, so the list is mounted only while it is open. */}
      {openedBy && (
        <Radix.Root open value={value ?? ''} onValueChange={onChange} onOpenChange={next => next || setOpenedBy(null)}>
          <Radix.Trigger asChild>
            <OpenedBy button={openedBy} />
          </Radix.Trigger>
          <Radix.Portal>
            <Radix.Content
              id={listId}
              position="popper"
              sideOffset={4}
              collisionPadding={8}
              // The browser shows a ring after every focus set by script; whoever chose with the mouse needs none.
              onCloseAutoFocus={event => {
                event.preventDefault();
                focusIfLost(openedBy, { preventScroll: true, focusVisible: !byMouse.current });
              }}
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
        </Radix.Root>
      )}
    </>
  );
}
