import { useId, type ComponentProps, type KeyboardEvent, type ReactNode } from 'react';
import { cx } from './cx.js';

function moveBetweenRows(event: KeyboardEvent<HTMLElement>) {
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-list-row]')];
  // A row has the focus itself after the focused one has disappeared.
  const at = rows.findIndex(row => row === event.target || row.closest('[data-row], li') === event.target);
  if (at < 0 || event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey) return;
  const places: Record<string, number> = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: rows.length - 1 };
  const next = rows[places[event.key] ?? -1];
  if (!next) return;
  event.preventDefault();
  next.focus({ preventScroll: true });
  next.scrollIntoView({ block: 'nearest' });
}

/** Up, Down, Home and End move between the rows in it, even past headings: ListRows, NavRows and any `data-list-row`. */
export const List = (props: ComponentProps<'div'>) => <div onKeyDown={moveBetweenRows} {...props} />;

export interface ListHeadingProps extends ComponentProps<'div'> {
  icon?: ReactNode;
}

export const ListHeading = ({ icon, className, children, ...props }: ListHeadingProps) => (
  <div
    className={cx('flex h-7 flex-none items-center gap-1.5 px-3 text-xs text-muted-foreground [&>.lucide]:size-3', className)}
    {...props}
  >
    {icon}
    <h2 className="truncate font-medium">{children}</h2>
  </div>
);

export interface ListRowProps extends Omit<ComponentProps<'div'>, 'title'> {
  title: ReactNode;
  /** An icon, a dot or an avatar. */
  mark?: ReactNode;
  /** The second line. */
  detail?: ReactNode;
  /** Small print at the right end. */
  time?: ReactNode;
  /** Badges before the time. They are always in sight. */
  trailing?: ReactNode;
  /** Small icon buttons. */
  actions?: ReactNode;
  /** Set it, to true or false, on every row of a list that marks unread rows: the dot has its own column. */
  unread?: boolean | undefined;
  selected?: boolean | undefined;
  /** A click anywhere on the row, or Enter. */
  onOpen?: (() => void) | undefined;
  /** For the button that `onOpen` makes: an aria-label, aria-expanded. */
  buttonProps?: ComponentProps<'button'>;
}

export function ListRow(row: ListRowProps) {
  const { title, mark, detail, time, trailing, actions, unread, selected, onOpen, buttonProps, className, ...props } = row;
  const id = useId();
  const text = (
    <>
      <span className={cx('block truncate text-left', unread && 'font-semibold')}>{title}</span>
      {detail && <span className="block truncate text-left text-sm text-muted-foreground">{detail}</span>}
    </>
  );
  const slot = 'flex h-5 flex-none items-center';
  return (
    <div
      data-row
      className={cx(
        'group/row relative flex flex-none items-start gap-2 border-b px-3 py-1.5 last:border-b-0',
        selected ? 'bg-selected' : Boolean(onOpen || actions) && 'hover:bg-hover',
        className,
      )}
      {...props}
    >
      {unread !== undefined && (
        <span id={`${id}-unread`} className={cx(slot, 'w-1.5')}>
          {unread && <span role="img" aria-label="Unread" className="size-1.5 rounded-full bg-info" />}
        </span>
      )}
      {mark && <span className={cx(slot, 'text-muted-foreground')}>{mark}</span>}
      {onOpen ? (
        <button
          type="button"
          data-list-row
          aria-current={selected || undefined}
          aria-describedby={`${id}-unread ${id}-trailing ${id}-time`} // these are outside the button
          onClick={onOpen}
          className="min-w-0 flex-1 scroll-my-2 outline-none after:absolute after:inset-0 focus-visible:after:outline-2 focus-visible:after:-outline-offset-2 focus-visible:after:outline-ring"
          {...buttonProps}
        >
          {text}
        </button>
      ) : (
        <div className="min-w-0 flex-1">{text}</div>
      )}
      {actions && <span className={cx(slot, 'relative')}>{actions}</span>}
      {trailing && (
        <span id={`${id}-trailing`} className={cx(slot, 'relative max-w-1/2 gap-1.5')}>
          {trailing}
        </span>
      )}
      {time && (
        <span id={`${id}-time`} className={cx(slot, 'text-sm text-muted-foreground tabular-nums')}>
          {time}
        </span>
      )}
    </div>
  );
}

export interface NavRowProps extends ComponentProps<'button'> {
  icon?: ReactNode;
  /** The page that this row leads to is in sight. */
  current?: boolean;
}

/** A link in a column of places to go to. The column gives the rows their margin (`p-2`). */
export const NavRow = ({ icon, current = false, className, children, ...props }: NavRowProps) => (
  <button
    type="button"
    data-list-row
    aria-current={current ? 'page' : undefined}
    className={cx(
      'flex h-7 w-full min-w-0 items-center gap-2 rounded-md px-2 text-left transition-colors focus-inset',
      current ? 'bg-selected [&>.lucide]:text-link' : 'hover:bg-hover [&>.lucide]:text-muted-foreground',
      className,
    )}
    {...props}
  >
    {icon}
    <span className="min-w-0 flex-1 truncate">{children}</span>
  </button>
);
