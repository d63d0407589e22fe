import type { ComponentProps, MouseEvent, ReactNode } from 'react';
import { cx } from './cx.js';
import { useHeldButton } from './held-button.js';
import { Spinner } from './spinner.js';
import { Tooltip, type TooltipProps } from './tooltip.js';

const sizes = { xs: 'size-5', sm: 'size-6', md: 'size-7' };

export interface IconButtonProps extends Omit<ComponentProps<'button'>, 'children'> {
  /** Both the accessible name and the tooltip. */
  label: string;
  /** A longer tooltip than the name. */
  tooltip?: string;
  icon: ReactNode;
  size?: keyof typeof sizes;
  shortcut?: string;
  side?: TooltipProps['side'];
  busy?: boolean;
}

export function IconButton({
  label,
  tooltip = label,
  icon,
  size = 'md',
  shortcut,
  side,
  busy = false,
  disabled = false,
  className,
  onClick,
  ...props
}: IconButtonProps) {
  const held = useHeldButton(disabled, props);
  const press = (event: MouseEvent<HTMLButtonElement>) => (busy || disabled ? event.preventDefault() : onClick?.(event));
  return (
    <Tooltip label={tooltip} shortcut={shortcut} side={side}>
      <button
        type="button"
        aria-label={label}
        aria-busy={busy || undefined}
        aria-disabled={busy || disabled || undefined}
        onClick={press}
        className={cx(
          'inline-flex flex-none items-center justify-center rounded-md text-muted-foreground transition-colors hover:bg-hover hover:text-foreground disabled:pointer-events-none disabled:opacity-45 aria-pressed:bg-selected aria-pressed:text-foreground data-[state=open]:bg-selected data-[state=open]:text-foreground',
          disabled && 'opacity-45',
          sizes[size],
          className,
        )}
        {...props}
        {...held}
      >
        {busy ? <Spinner /> : icon}
      </button>
    </Tooltip>
  );
}
