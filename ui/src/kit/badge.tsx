import type { ComponentProps, CSSProperties, ReactNode } from 'react';
import { cx } from './cx.js';
import { toneClasses, type Tone } from './tone.js';

/** For a badge that is more or less prominent than usual, but has no colour. */
const greyLooks = {
  primary: 'border-transparent bg-primary text-primary-foreground',
  outline: 'border-border',
};

export interface BadgeProps extends Omit<ComponentProps<'span'>, 'color'> {
  tone?: Tone | keyof typeof greyLooks;
  /** A colour from data (#rrggbb), in place of a tone. */
  color?: string | undefined;
  icon?: ReactNode;
}

function lookOf(tone: NonNullable<BadgeProps['tone']>): string {
  if (tone === 'primary' || tone === 'outline') return greyLooks[tone];
  return cx(toneClasses[tone].text, toneClasses[tone].tint, 'border-transparent');
}

export function Badge({ tone = 'muted', color, icon, className, style, children, ...props }: BadgeProps) {
  return (
    <span
      className={cx(
        'my-px inline-flex h-[18px] max-w-full min-w-0 items-center gap-1 rounded-sm border px-1.5 align-top text-xs font-medium whitespace-nowrap [&>.lucide]:size-3',
        color ? 'tinted' : lookOf(tone),
        className,
      )}
      style={color ? ({ '--tint': color, ...style } as CSSProperties) : style}
      {...props}
    >
      {icon}
      <span className="truncate">{children}</span>
    </span>
  );
}

/** With a title it is an image of that name; without one it only decorates the text beside it. */
export function Dot({
  tone = 'muted',
  color,
  title,
  className,
  style,
  ...props
}: Omit<ComponentProps<'span'>, 'color'> & { tone?: Tone; color?: string }) {
  return (
    <span
      role={title ? 'img' : undefined}
      aria-label={title}
      title={title}
      className={cx('inline-block size-2 flex-none rounded-full', !color && toneClasses[tone].dot, className)}
      style={color ? { background: color, ...style } : style}
      {...props}
    />
  );
}

/** A number beside a label. */
export function Count({ className, ...props }: ComponentProps<'span'>) {
  return (
    <span
      className={cx(
        'inline-flex h-4 min-w-4 flex-none items-center justify-center rounded-full bg-selected px-1 text-xs leading-none font-medium tabular-nums',
        className,
      )}
      {...props}
    />
  );
}
