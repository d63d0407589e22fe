import type { ComponentProps } from 'react';
import { cx } from './cx.js';
import { toneClasses, type Tone } from './tone.js';

export interface ProgressProps extends ComponentProps<'div'> {
  label: string;
  /** From 0 to 100; without it the bar is indeterminate. */
  value?: number;
  tone?: Tone;
  /** Any CSS colour, in place of a tone. */
  color?: string;
  large?: boolean;
}

export function Progress({ label, value, tone, color, large, className, ...props }: ProgressProps) {
  const percent = value === undefined ? undefined : Math.round(Math.min(100, Math.max(0, value)));
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={percent}
      className={cx('overflow-hidden rounded-full bg-selected', large ? 'h-1.5' : 'h-1', className)}
      {...props}
    >
      <div
        className={cx(
          'h-full rounded-full transition-[width]',
          tone ? toneClasses[tone].dot : 'bg-primary',
          percent === undefined && 'animate-breathe opacity-35',
        )}
        style={{ width: `${percent ?? 100}%`, background: color }}
      />
    </div>
  );
}
