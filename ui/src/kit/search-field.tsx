import type { MouseEvent } from 'react';
import { Search, X } from 'lucide-react';
import { KeyHint } from './key-hint.js';
import { TextField, type TextFieldProps } from './text-field.js';

export interface SearchFieldProps extends Omit<TextFieldProps, 'value' | 'onChange' | 'icon' | 'trailing'> {
  /** Placeholder and accessible name in one. */
  label: string;
  value: string;
  onChange: (text: string) => void;
  /** Shown while the field is empty, such as "Ctrl+K". */
  shortcut?: string;
}

/** Escape and the button at its end clear it. In a header or toolbar, give it `className={searchInRow}`. */
export function SearchField({ label, value, onChange, shortcut, onKeyDown, ...props }: SearchFieldProps) {
  const clear = (event: MouseEvent<HTMLElement>) => {
    event.currentTarget.parentElement?.querySelector('input')?.focus();
    onChange('');
  };
  const clearButton = (
    <button type="button" tabIndex={-1} aria-label="Clear search" onClick={clear} className="-mr-1 p-0.5 hover:text-foreground">
      <X className="size-3" />
    </button>
  );
  return (
    <TextField
      icon={<Search />}
      aria-label={label}
      placeholder={label}
      spellCheck={false}
      value={value}
      onChange={event => onChange(event.target.value)}
      onKeyDown={event => {
        onKeyDown?.(event);
        if (event.key !== 'Escape' || event.nativeEvent.isComposing || !value) return;
        event.stopPropagation();
        onChange('');
      }}
      trailing={value ? clearButton : shortcut && <KeyHint keys={shortcut} />}
      {...props}
    />
  );
}

/** The width of a search field that shares a row: it shrinks before the row wraps. */
export const searchInRow = 'max-w-48 min-w-28 flex-1 grow-[99]';
