import type { ComponentProps } from 'react';
import { cx } from './cx.js';
import { Progress, type ProgressProps } from './progress.js';

/** How much of something is used, from 0 to 100. For work that is under way, use Progress. */
export const Meter = (props: ProgressProps & { value: number }) => <Progress role="meter" {...props} />;

export interface BarPart {
  label: string;
  value: number;
  /** Any CSS colour. */
  color: string;
}

/** The parts of a whole. A part above 0 is always wide enough to be seen. Use Dots for the legend. */
export function StackedBar({
  label,
  parts,
  className,
  ...props
}: ComponentProps<'div'> & { label: string; parts: readonly BarPart[] }) {
  const shown = parts.filter(part => part.value > 0);
  const total = shown.reduce((sum, part) => sum + part.value, 0);
  return (
    <div
      role="img"
      aria-label={label}
      className={cx('flex h-2 gap-px overflow-hidden rounded-full', total === 0 && 'bg-selected', className)}
      {...props}
    >
      {shown.map(part => (
        <div
          key={part.label}
          title={part.label}
          className="min-w-[0.8%]"
          style={{ width: `${(part.value / total) * 100}%`, background: part.color }}
        />
      ))}
    </div>
  );
}
