import type { ComponentProps, ReactNode } from 'react';
import { cx } from './cx.js';
import { toneClasses, type Tone } from './tone.js';

export interface CalloutProps extends ComponentProps<'div'> {
  tone?: Tone;
  icon?: ReactNode;
  /** A small button at the right end, or under the text in a narrow pane. */
  action?: ReactNode;
  /** From edge to edge under a header, in place of a box. */
  strip?: boolean;
}

/** Something that the user should know about what is shown here. */
export function Callout({ tone = 'muted', icon, action, strip, className, children, ...props }: CalloutProps) {
  const { border, tint, text } = toneClasses[tone];
  return (
    <div
      role={tone === 'danger' ? 'alert' : 'status'}
      className={cx(
        'flex flex-none flex-wrap items-start gap-x-2 px-3 py-1',
        strip ? 'border-b' : 'rounded-md border',
        border,
        tint,
        className,
      )}
      {...props}
    >
      {icon && <span className={cx('flex h-6 flex-none items-center', text)}>{icon}</span>}
      <div className="min-w-0 flex-1 basis-24 py-0.5 select-text">{children}</div>
      {action && <div className={cx('ml-auto flex min-h-6 flex-none items-center gap-1.5', !strip && '-mr-2')}>{action}</div>}
    </div>
  );
}
