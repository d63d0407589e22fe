import { DateField, restingDate } from '../../kit/date-field.js';
import { useSavedValue } from './use-saved-value.js';

export interface InlineDateFieldProps {
  /** Only the date of it is used. */
  value: string | null | undefined;
  /** Gets YYYY-MM-DD, or null when the field was emptied. */
  onSave: (date: string | null) => Promise<unknown>;
  ariaLabel: string;
  autoFocus?: boolean;
}

/** A date that is saved as soon as it is picked, or typed and confirmed. */
export function InlineDateField({ value, onSave, ariaLabel, autoFocus }: InlineDateFieldProps) {
  const { shown, saving, choose } = useSavedValue(value?.slice(0, 10) || null, onSave, restingDate);
  return (
    <DateField
      quiet
      value={shown}
      onChange={date => void choose(date)}
      busy={saving}
      aria-label={ariaLabel}
      autoFocus={autoFocus}
    />
  );
}
