import { useState, type ComponentProps } from 'react';

/**
 * What a button gets in place of `disabled`. The browser takes the focus from a button that is switched off, so one that has it
 * stays on until it loses it, and the caller ignores its presses meanwhile.
 */
export function useHeldButton(disabled: boolean, { onFocus, onBlur }: Pick<ComponentProps<'button'>, 'onFocus' | 'onBlur'>) {
  const [focused, setFocused] = useState(false);
  return {
    disabled: disabled && !focused,
    onFocus(event) {
      setFocused(true);
      onFocus?.(event);
    },
    onBlur(event) {
      setFocused(false);
      onBlur?.(event);
    },
  } satisfies ComponentProps<'button'>;
}
