import type { ReactNode } from 'react';
import { cx } from '../../kit/cx.js';
import { Progress } from '../../kit/progress.js';
import { toneClasses, type Tone } from '../../kit/tone.js';

export interface StatCardProps {
  icon: ReactNode;
  label: string;
  value: string;
  hint: string;
  /** In percent; a bar in place of the hint. */
  progress?: number | undefined;
  tone?: Tone | undefined;
  /** A colour from data, in place of a tone. */
  color?: string | undefined;
}

/** One of a row of facts that share a frame. */
export const StatCard = ({ icon, label, value, hint, progress, tone, color }: StatCardProps) => (
  <div className="min-w-0 border-border px-3 py-2.5 not-first:border-l @max-[760px]:odd:border-l-0 @max-[760px]:nth-[n+3]:border-t">
    <dt className="flex items-center gap-1.5 text-sm text-muted-foreground">
      {icon}
      {label}
    </dt>
    <dd
      className={cx('mt-0.5 truncate text-lg font-semibold', tone && toneClasses[tone].text, color && 'tinted-text')}
      style={color ? { ['--tint' as string]: color } : undefined}
    >
      {value}
    </dd>
    <dd className="flex h-4.5 items-center truncate text-sm text-muted-foreground">
      {progress === undefined ? hint : <Progress label={label} value={progress} className="flex-1" />}
    </dd>
  </div>
);
