import type { ReactNode } from 'react';
import { Badge, Dot, type BadgeProps } from '../../kit/badge.js';
import { cx } from '../../kit/cx.js';
import { Progress, type ProgressProps } from '../../kit/progress.js';
import { toneClasses, type Tone } from '../../kit/tone.js';

export const ToneBadge = (props: Omit<BadgeProps, 'tone' | 'color'> & { tone: Tone }) => <Badge {...props} />;

export const ToneDot = (props: { tone: Tone; title: string }) => <Dot {...props} />;

/** How much of something is used; `Progress` is for work that goes on. */
export const ToneMeter = (props: ProgressProps & { value: number; tone: Tone }) => <Progress role="meter" {...props} />;

export const ToneCallout = ({ tone, icon, children }: { tone: Tone; icon?: ReactNode; children: ReactNode }) => (
  <div
    role={tone === 'danger' ? 'alert' : 'status'}
    className={cx('flex gap-2 rounded-md border px-3 py-2', toneClasses[tone].border, toneClasses[tone].tint)}
  >
    <span className={cx('flex h-5 flex-none items-center', toneClasses[tone].text)}>{icon}</span>
    <div className="min-w-0 flex-1">{children}</div>
  </div>
);
