/*
 * Edits one theme colour through a native colour picker or a hex text field, with a button that
 * resets it. The row does not store the colour: both inputs report through onChange and show the
 * value that comes back as a prop. Only half-typed text is local state, and it is dropped when the
 * text field loses the focus.
 */
import { useState } from 'react';
import { RotateCcw } from 'lucide-react';
import { IconButton } from '../../../kit/icon-button.js';
import { SettingsRow } from '../../../kit/settings-rows.js';
import { TextField } from '../../../kit/text-field.js';
import { normalizeHex } from '../../../stores/theme-colors.js';

interface ThemeColorRowProps {
  label: string;
  value: string;
  overridden: boolean;
  /** Called with null to restore the default. */
  onChange: (color: string | null) => void;
}

export function ThemeColorRow({ label, value, overridden, onChange }: ThemeColorRowProps) {
  // Undefined means that nobody is typing, so the field shows value. Once set, even to an empty
  // string, it wins over value, so incomplete text is not overwritten.
  const [typed, setTyped] = useState<string>();
  function type(text: string): void {
    setTyped(text);
    // Text that normalizeHex does not accept stays in the field, marked as invalid, and is not
    // reported. Clearing the field is therefore no reset; only the button sends null.
    const color = normalizeHex(text);
    if (color) onChange(color);
  }
  return (
    <SettingsRow label={label} hint={overridden ? 'Custom' : 'Default'}>
      <input
        type="color"
        aria-label={`${label} colour`}
        className="size-7 overflow-hidden rounded-md border border-edge [&::-webkit-color-swatch]:border-0 [&::-webkit-color-swatch-wrapper]:p-0"
        value={value}
        onChange={event => onChange(event.target.value)}
      />
      <TextField
        className="w-22 font-mono"
        aria-label={`${label} hex value`}
        aria-invalid={typed !== undefined && !normalizeHex(typed)}
        spellCheck={false}
        // The only field that cuts: a colour is often pasted with ";" or an opacity.
        ref={field => field?.setAttribute('maxlength', '7')}
        value={typed ?? value}
        onChange={event => type(event.target.value)}
        onBlur={() => setTyped(undefined)}
      />
      <IconButton label={`Reset ${label}`} icon={<RotateCcw />} disabled={!overridden} onClick={() => onChange(null)} />
    </SettingsRow>
  );
}
