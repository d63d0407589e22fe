import type { ComponentProps, CSSProperties, ReactNode } from 'react';
import { cx } from './cx.js';
import { toneClasses, type Tone } from './tone.js';

const tileColumns = { 3: '@min-[420px]:grid-cols-3', 4: '@min-[600px]:grid-cols-4', 5: '@min-[520px]:grid-cols-5' };

/** StatTiles in one frame: `columns` of them in a row, or two where there is less room. */
export const StatTiles = ({
  columns = 4,
  className,
  ...props
}: ComponentProps<'dl'> & { columns?: keyof typeof tileColumns }) => (
  <div className={cx('@container flex-none overflow-hidden rounded-lg border bg-card', className)}>
    <dl className={cx('-mr-px -mb-px grid grid-cols-2 @max-[240px]:grid-cols-1', tileColumns[columns])} {...props} />
  </div>
);

export interface StatTileProps extends Omit<ComponentProps<'div'>, 'color' | 'children'> {
  label: ReactNode;
  value: ReactNode;
  icon?: ReactNode;
  /** A few words of small print, or a Meter. */
  hint?: ReactNode;
  tone?: Tone | undefined;
  /** A colour from data, in place of a tone. */
  color?: string | undefined;
}

export const StatTile = ({ label, value, icon, hint, tone, color, className, ...props }: StatTileProps) => (
  <div className={cx('min-w-0 border-r border-b px-3 py-2.5', className)} {...props}>
    <dt className="flex items-center gap-1.5 text-sm text-muted-foreground">
      {icon}
      <span className="truncate" title={typeof label === 'string' ? label : undefined}>
        {label}
      </span>
    </dt>
    <dd
      className={cx('mt-0.5 truncate text-lg font-semibold tabular-nums', tone && toneClasses[tone].text, color && 'tinted-text')}
      style={color ? ({ '--tint': color } as CSSProperties) : undefined}
    >
      {value}
    </dd>
    {hint !== undefined && (
      <dd
        className="grid min-h-4.5 items-center text-sm text-muted-foreground"
        title={typeof hint === 'string' ? hint : undefined}
      >
        <div className="line-clamp-2">{hint}</div>
      </dd>
    )}
  </div>
);

/** Labels and values without a frame, in as many columns as fit. */
export const Facts = ({ className, ...props }: ComponentProps<'dl'>) => (
  <dl className={cx('grid grid-cols-[repeat(auto-fit,minmax(max(120px,21%),1fr))] gap-x-4 gap-y-2.5', className)} {...props} />
);

export const Fact = ({ label, className, children, ...props }: ComponentProps<'div'> & { label: ReactNode }) => (
  <div className={cx('min-w-0', className)} {...props}>
    <dt className="truncate text-sm text-muted-foreground" title={typeof label === 'string' ? label : undefined}>
      {label}
    </dt>
    <dd className="truncate select-text">{children}</dd>
  </div>
);
