import { useEffect, useEffectEvent } from 'react';
import type { ModelOption } from './model-options.js';

/** Ctrl or Cmd with a digit chooses the option at that position. `optionsNow` returns the options at the time of the key press. */
export function useDigitKeys(optionsNow: () => readonly ModelOption[], onPick: (option: ModelOption) => void): void {
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    // Windows reports AltGr as Ctrl with Alt.
    if (!(event.ctrlKey || event.metaKey) || event.altKey || !/^[1-9]$/.test(event.key)) return;
    const option = optionsNow()[Number(event.key) - 1];
    if (!option) return;
    event.preventDefault();
    onPick(option);
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => onKeyDown(event);
    window.addEventListener('keydown', listener, true);
    return () => window.removeEventListener('keydown', listener, true);
  }, []);
}
