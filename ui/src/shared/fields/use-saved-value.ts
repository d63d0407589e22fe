import { useRef, useState } from 'react';
import { saveEntered } from './save-with-toast.js';

/**
 * A value that is saved as soon as it is chosen. The new value is shown at once, and the last saved one again if the server
 * refuses it. Of several choices made during a save, only the last is saved afterwards, even if the field is gone by then.
 * `textOf` is for a value that was typed.
 */
export function useSavedValue<T>(saved: T, save: (value: T) => Promise<unknown>, textOf?: (value: T) => string) {
  const [followed, setFollowed] = useState(saved);
  const [accepted, setAccepted] = useState(saved);
  const [pending, setPending] = useState<{ value: T } | null>(null);
  const newest = useRef<{ value: T }>(null);
  if (saved !== followed) {
    setFollowed(saved);
    setAccepted(saved);
  }

  async function send(choice: { value: T }): Promise<void> {
    const { value } = choice;
    const isReplaced = () => newest.current !== null && newest.current !== choice;
    const entered = { text: textOf?.(value), isShown: isReplaced, again: () => choose(value) };
    if (await saveEntered(() => save(value), entered)) setAccepted(value);
    if (newest.current && newest.current !== choice) return send(newest.current);
    newest.current = null;
    setPending(null);
  }
  async function choose(value: T): Promise<void> {
    const isSaving = newest.current !== null;
    newest.current = { value };
    setPending(newest.current);
    if (!isSaving) await send(newest.current);
  }
  return { shown: pending ? pending.value : accepted, saving: pending !== null, choose };
}
