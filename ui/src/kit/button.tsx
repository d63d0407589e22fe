import type { ComponentProps, MouseEvent, ReactNode } from 'react';
import { cx } from './cx.js';
import { useHeldButton } from './held-button.js';
import { Spinner } from './spinner.js';
import { toneClasses, type Tone } from './tone.js';

const kinds = {
  /** The usual button. */
  plain:
    'border-edge bg-raised text-foreground not-aria-disabled:hover:bg-muted aria-pressed:border-ring aria-pressed:bg-selected',
  /** The main action of a screen or dialog: at most one in sight. */
  primary: 'border-transparent bg-primary text-primary-foreground not-aria-disabled:hover:bg-primary-hover',
  /** For toolbars, rows and headers, where borders would distract. */
  quiet:
    'border-transparent text-muted-foreground not-aria-disabled:hover:bg-hover not-aria-disabled:hover:text-foreground data-[state=open]:bg-selected data-[state=open]:text-foreground aria-pressed:bg-selected aria-pressed:text-foreground',
  /** For an action that destroys something. */
  danger: 'border-transparent bg-destructive-fill text-white not-aria-disabled:hover:bg-destructive-fill/85',
};

function toned(tone: Tone): string {
  const { border, tint, text } = toneClasses[tone];
  return cx(border, tint, text, 'not-aria-disabled:hover:border-current');
}

const sizes = {
  sm: 'h-6 gap-1 px-2 text-sm',
  md: 'h-7 gap-1.5 px-2.5 text-base',
  lg: 'h-8 gap-2 px-3.5 text-base',
};

export interface ButtonProps extends ComponentProps<'button'> {
  kind?: keyof typeof kinds;
  /** For a button that leads to something in this state. Its colours replace those of the kind. */
  tone?: Tone;
  size?: keyof typeof sizes;
  icon?: ReactNode;
  /** After the label: a chevron, a count, a key hint. */
  trailing?: ReactNode;
  /** An action that this button started is running. The button keeps its width and the focus, and ignores clicks. */
  busy?: boolean;
  /** In a narrow pane only its icon shows. */
  folds?: boolean;
}

export function Button({
  kind = 'plain',
  tone,
  size = 'md',
  icon,
  trailing,
  busy,
  folds,
  disabled = false,
  className,
  children,
  onClick,
  ...props
}: ButtonProps) {
  const held = useHeldButton(disabled, props);
  const press = (event: MouseEvent<HTMLButtonElement>) => (busy || disabled ? event.preventDefault() : onClick?.(event));
  return (
    <button
      type="button"
      aria-disabled={busy || disabled || undefined}
      aria-busy={busy || undefined}
      onClick={press}
      className={cx(
        'relative inline-flex flex-none items-center justify-center rounded-md border font-medium whitespace-nowrap transition-colors select-none disabled:opacity-45',
        disabled && 'opacity-45',
        tone ? toned(tone) : kinds[kind],
        sizes[size],
        folds && '@max-[480px]:px-1.5',
        className,
      )}
      {...props}
      {...held}
    >
      {busy && icon ? <Spinner /> : icon}
      {busy && !icon && <Spinner className="absolute" />}
      {children !== undefined && (
        <span className={cx('truncate', busy && !icon && 'opacity-0', folds && '@max-[480px]:sr-only')}>{children}</span>
      )}
      {trailing}
    </button>
  );
}
