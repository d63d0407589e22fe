import { CircleAlert } from 'lucide-react';
import { Button } from './button.js';
import { Callout, type CalloutProps } from './callout.js';

export interface InlineErrorProps extends Omit<CalloutProps, 'children' | 'tone' | 'icon' | 'action'> {
  /** One whole sentence, or the lines of another program. */
  message: string;
  onRetry?: (() => void) | undefined;
  retrying?: boolean | undefined;
}

/** A failure within a section or a form. A whole screen has ViewState for that. */
export function InlineError({ message, onRetry, retrying = false, ...props }: InlineErrorProps) {
  const retry = onRetry && (
    <Button size="sm" busy={retrying} onClick={() => onRetry()}>
      Retry
    </Button>
  );
  return (
    <Callout tone="danger" icon={<CircleAlert />} action={retry} {...props}>
      <p className="whitespace-pre-line">{message}</p>
    </Callout>
  );
}
