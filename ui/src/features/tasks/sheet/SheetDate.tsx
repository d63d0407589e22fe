import { useState } from 'react';
import { restingDate } from '../../../kit/date-field.js';
import { InlineDateField, type InlineDateFieldProps } from '../../../shared/fields/InlineDateField.js';

/**
 * Looks like the date field, and becomes one when it is pointed at or focused. A date input costs the browser as much as half a
 * row of other cells, and the table scrolls past hundreds of them.
 */
export function SheetDate(props: Omit<InlineDateFieldProps, 'autoFocus'>) {
  const [reachedBy, setReachedBy] = useState<'pointer' | 'focus' | null>(null);
  if (reachedBy)
    return (
      <span
        className="contents"
        onPointerLeave={({ currentTarget: cell }) => {
          const isInUse = cell.contains(document.activeElement) || cell.querySelector(':invalid');
          if (!isInUse) setReachedBy(null);
        }}
      >
        <InlineDateField {...props} autoFocus={reachedBy === 'focus'} />
      </span>
    );
  const day = props.value && restingDate(props.value);
  return (
    <button
      type="button"
      aria-label={day ? `${props.ariaLabel}: ${day}` : props.ariaLabel}
      onFocus={event => {
        event.currentTarget.scrollIntoView({ block: 'nearest', inline: 'nearest' }); // the button is replaced before the browser would scroll to it
        setReachedBy('focus');
      }}
      onPointerMove={() => setReachedBy('pointer')} // unlike pointerenter, this is not sent to rows that scroll past a resting pointer
      className={day ? 'h-7 w-full px-[9px] text-left' : 'h-7 w-full px-[9px] text-left text-muted-foreground'}
    >
      {day || '-'}
    </button>
  );
}
