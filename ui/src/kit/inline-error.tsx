import type { ComponentProps } from 'react';
import { CircleAlert } from 'lucide-react';
import { Button } from './button.js';
import { cx } from './cx.js';

export interface InlineErrorProps extends Omit<ComponentProps<'div'>, 'children'> {
  /** One whole sentence. */
  message: string;
  onRetry?: () => void;
  retrying?: boolean;
}

/** Stands where the content would be, or above content that could not be refreshed. */
export function InlineError({ message, onRetry, retrying = false, className, ...props }: InlineErrorProps) {
  return (
    <div
      role="alert"
      className={cx('flex min-h-8 items-center gap-2 rounded-md bg-destructive/8 py-1 pr-1 pl-2.5 text-destructive', className)}
      {...props}
    >
      <CircleAlert />
      <span className="min-w-0 flex-1">{message}</span>
      {onRetry && (
        <Button size="sm" busy={retrying} onClick={onRetry}>
          Retry
        </Button>
      )}
    </div>
  );
}
