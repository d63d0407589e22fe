import { CircleAlert } from 'lucide-react';
import { Button } from './button.js';
import { Callout, type CalloutProps } from './callout.js';

export interface InlineErrorProps extends Omit<CalloutProps, 'children' | 'tone' | 'icon' | 'action'> {
  /** One full sentence, or the output of another program. */
  message: string;
  onRetry?: (() => void) | undefined;
  retrying?: boolean | undefined;
}

/** An error within a section or a form. For a whole screen, use ViewState. */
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
