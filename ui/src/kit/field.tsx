import { createContext, use, useId, type ReactNode } from 'react';
import { cx } from './cx.js';
import { floating } from './popover.js';

const FieldIds = createContext<{ id: string; 'aria-describedby': string | undefined } | null>(null);

/** What a control inside a Field needs to know of it: its id and that of its description. */
export const useField = () => use(FieldIds);

export interface FieldProps {
  label: string;
  hint?: ReactNode;
  className?: string;
  children: ReactNode;
}

/** A label above one control, and below it a hint. */
export function Field({ label, hint, className, children }: FieldProps) {
  const id = useId();
  return (
    <div className={cx('flex flex-col gap-1', className)}>
      <label htmlFor={id} className="text-sm font-medium">
        {label}
      </label>
      <FieldIds value={{ id, 'aria-describedby': hint ? `${id}-hint` : undefined }}>{children}</FieldIds>
      {hint && (
        <p id={`${id}-hint`} className="text-sm text-muted-foreground">
          {hint}
        </p>
      )}
    </div>
  );
}

const show = (popover: HTMLElement | null) => popover?.showPopover();

/**
 * The error of a field that has no room for it, above the nearest box with the anchor "--field", as the user may be typing in the
 * field below. A native popover is not clipped by tables and panes, and unlike a portal it is hidden with its tab.
 */
export const FieldProblem = ({ children }: { children: string }) => (
  <span
    role="alert"
    popover="manual"
    ref={show}
    className={cx(
      floating,
      'pointer-events-none inset-auto my-1 max-w-64 animate-appear px-2 py-1 [position-anchor:--field] [position-area:top_span-right] [position-try-fallbacks:flip-block]',
    )}
  >
    <span className="text-sm font-normal text-destructive">{children}</span>
  </span>
);
