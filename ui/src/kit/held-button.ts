import { useState, type ComponentProps } from 'react';

/**
 * Use it in place of `disabled`. The browser takes the focus from a disabled button, so a focused one stays enabled until it
 * loses the focus, and the caller ignores clicks on it meanwhile.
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
