import type { ReactNode } from 'react';
import { CircleAlert } from 'lucide-react';
import { Button } from './button.js';
import { EmptyState } from './empty-state.js';
import { InlineError } from './inline-error.js';
import { RowsPlaceholder } from './placeholders.js';

export interface LoadFailureProps {
  message: ReactNode;
  onRetry?: (() => void) | undefined;
  retrying?: boolean | undefined;
}

/** Fills the place of content that could not be loaded. */
export const LoadFailure = ({ message, onRetry, retrying = false }: LoadFailureProps) => (
  <EmptyState
    role="alert"
    className="flex-1"
    icon={<CircleAlert className="text-destructive" />}
    title={<span className="block max-w-md text-balance select-text">{message}</span>}
    action={
      onRetry && (
        <Button busy={retrying} onClick={() => onRetry()}>
          Retry
        </Button>
      )
    }
  />
);

export interface ViewStateProps<T> {
  /** The loaded value; null or undefined until there is one. */
  value: T | null | undefined;
  error?: string | null | undefined;
  loading?: boolean | undefined;
  reload?: (() => void) | undefined;
  /** Has the layout of the content that will come; rows by default. */
  placeholder?: ReactNode;
  /** Shown in place of the content when it is given: `items?.length === 0 && <EmptyState … />`. */
  empty?: ReactNode;
  children: ReactNode | ((value: T) => ReactNode);
}

/**
 * The four states of a View: loading, failed, empty and loaded. After a failed reload the content stays, below a strip that says
 * so. The props have the names of an answer's fields, so that an answer can be spread into them.
 */
export function ViewState<T>({ value, error, loading, reload, placeholder, empty, children }: ViewStateProps<T>) {
  if (value === undefined || value === null) {
    if (error) return <LoadFailure message={error} onRetry={reload} retrying={loading} />;
    return (
      <div role="group" aria-label="Loading" aria-busy className="flex min-h-0 flex-1 flex-col overflow-hidden">
        {placeholder ?? <RowsPlaceholder />}
      </div>
    );
  }
  return (
    <>
      {error && <InlineError strip message={error} onRetry={reload} retrying={loading} />}
      {empty && <div className="flex min-h-0 flex-1 flex-col justify-center-safe overflow-y-auto">{empty}</div>}
      {!empty && (typeof children === 'function' ? children(value) : children)}
    </>
  );
}
