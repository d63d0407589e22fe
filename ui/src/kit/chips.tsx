import type { ComponentProps } from 'react';
import { Dot } from './badge.js';
import { cx } from './cx.js';
import { toneClasses, type Tone } from './tone.js';

export const FilterChips = ({ label, className, ...props }: ComponentProps<'div'> & { label: string }) => (
  <div role="group" aria-label={label} className={cx('flex flex-wrap items-center gap-1', className)} {...props} />
);

export interface FilterChipProps extends ComponentProps<'button'> {
  active: boolean;
  count?: number | undefined;
  /** Adds a dot, and colours the chip while it is active. */
  tone?: Tone | undefined;
}

export function FilterChip({ active, count, tone, className, children, ...props }: FilterChipProps) {
  const chosen = tone && tone !== 'muted' ? toneClasses[tone] : { border: 'border-transparent', tint: 'bg-selected', text: '' };
  return (
    <button
      type="button"
      aria-pressed={active}
      className={cx(
        'inline-flex h-6 flex-none items-center gap-1.5 rounded-full border px-2.5 text-sm font-medium whitespace-nowrap transition-colors',
        active ? cx(chosen.border, chosen.tint, chosen.text) : 'text-muted-foreground hover:bg-hover hover:text-foreground',
        className,
      )}
      {...props}
    >
      {tone && <Dot tone={tone} />}
      {children} {count !== undefined && <span className="font-normal tabular-nums">{count}</span>}
    </button>
  );
}
