import { useState } from 'react';
import { localDay } from '../../../shared/format/dates.js';
import { InlineDateField, type InlineDateFieldProps } from '../../../shared/fields/InlineDateField.js';

/** As the browser writes a date that can be typed. */
const typed = new Intl.DateTimeFormat(undefined, { year: 'numeric', month: '2-digit', day: '2-digit' });

/**
 * Looks like the date field and becomes one when the pointer or the focus gets there. The browser takes as long for one as for
 * half a row of other cells, and the table scrolls past hundreds.
 */
export function SheetDate(props: Omit<InlineDateFieldProps, 'autoFocus'>) {
  const [reachedBy, setReachedBy] = useState<'pointer' | 'focus' | null>(null);
  if (reachedBy)
    return (
      <span
        className="contents"
        onPointerLeave={event => event.currentTarget.contains(document.activeElement) || setReachedBy(null)}
      >
        <InlineDateField {...props} autoFocus={reachedBy === 'focus'} />
      </span>
    );
  const day = localDay(props.value);
  return (
    <button
      type="button"
      aria-label={props.ariaLabel}
      aria-description={day ? typed.format(day) : undefined}
      onFocus={event => {
        event.currentTarget.scrollIntoView({ block: 'nearest', inline: 'nearest' }); // gone before the browser would do it
        setReachedBy('focus');
      }}
      onPointerMove={() => setReachedBy('pointer')} // which rows that scroll past a resting pointer don't notice
      className={day ? 'h-7 w-full px-[9px] text-left' : 'h-7 w-full px-[9px] text-left text-muted-foreground'}
    >
      {day ? typed.format(day) : '-'}
    </button>
  );
}
