import type { ReactNode } from 'react';
import { Select, type Option } from '../../kit/select.js';
import { DisabledReason } from '../../kit/tooltip.js';
import { useSavedValue } from './use-saved-value.js';

/** The list's value for "no value". It is never passed to `onSave`. */
const NONE_OPTION = '__none__';

export interface InlineSelectFieldProps {
  value: string | null | undefined;
  options: readonly Option[];
  /** Called with null for the clearing entry. */
  onSave: (value: string | null) => Promise<unknown>;
  /** Shown when nothing is chosen, or something that is not among the options. */
  placeholder?: ReactNode;
  /** Adds a first entry that clears the value, such as "Unassigned". */
  clearLabel?: string | undefined;
  ariaLabel: string;
  disabled?: boolean;
  disabledReason?: string | undefined;
  className?: string | undefined;
}

/** A choice that is saved as soon as it is made. */
export function InlineSelectField({
  value = null,
  options,
  onSave,
  placeholder = 'Select',
  clearLabel,
  ariaLabel,
  disabled = false,
  disabledReason,
  className,
}: InlineSelectFieldProps) {
  const { shown, saving, choose } = useSavedValue(value, onSave);
  const pick = (picked: string) => {
    const next = picked === NONE_OPTION ? null : picked;
    if (next !== shown) void choose(next);
  };
  const none = clearLabel && {
    value: NONE_OPTION,
    label: clearLabel,
    content: <span className="text-muted-foreground">{clearLabel}</span>,
  };
  const all = none ? [none, ...options] : options;
  const chosen = shown ?? NONE_OPTION;
  const select = (
    <Select
      quiet
      options={all}
      value={all.some(option => option.value === chosen) ? chosen : undefined}
      onChange={pick}
      placeholder={placeholder}
      busy={saving}
      disabled={disabled}
      aria-label={ariaLabel}
      className={className}
    />
  );
  if (!disabled || !disabledReason) return select;
  return (
    <DisabledReason reason={disabledReason} name={ariaLabel}>
      {select}
    </DisabledReason>
  );
}
