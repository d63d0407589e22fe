import type { ComponentProps } from 'react';
import { ArrowDown, ArrowUp } from 'lucide-react';
import { cx } from './cx.js';

/** The columns are fixed: give their widths in a colgroup, so that new rows cannot change them. */
export const Table = ({ className, ...props }: ComponentProps<'table'>) => (
  <table className={cx('w-full table-fixed border-separate border-spacing-0', className)} {...props} />
);

export const Row = ({ className, ...props }: ComponentProps<'tr'>) => (
  <tr
    className={cx(
      'h-8 not-aria-selected:hover:bg-hover aria-selected:bg-selected not-aria-selected:data-active:bg-hover [&:last-child>td]:border-b-0',
      className,
    )}
    {...props}
  />
);

export const Cell = ({ className, ...props }: ComponentProps<'td'>) => (
  <td className={cx('truncate border-b px-2', className)} {...props} />
);

export interface HeaderCellProps extends ComponentProps<'th'> {
  sort?: 'ascending' | 'descending' | undefined;
  /** Makes the header a button. */
  onSort?: () => void;
  /** The column can be moved with keys, so its header can be focused even when it does not sort. */
  movable?: boolean;
}

export function HeaderCell({ sort, onSort, movable, className, children, ...props }: HeaderCellProps) {
  const label = 'flex h-[27px] w-full items-center gap-1 px-2 text-left text-xs font-medium text-muted-foreground';
  const Arrow = sort === 'descending' ? ArrowDown : ArrowUp;
  return (
    <th scope="col" aria-sort={sort} className={cx('h-7 border-b p-0 font-normal', className)} {...props}>
      {onSort ? (
        <button
          type="button"
          onClick={onSort}
          className={cx(label, 'focus-inset select-none hover:text-foreground', sort && 'text-foreground')}
        >
          <span className="truncate">{children}</span>
          {sort && <Arrow className="size-3" />}
        </button>
      ) : (
        <span tabIndex={movable ? 0 : undefined} className={cx(label, 'focus-inset')}>
          {children}
        </span>
      )}
    </th>
  );
}
