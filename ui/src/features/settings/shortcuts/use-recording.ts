// Records the next key press as the new shortcut of a command.
import { use, useEffect, useState } from 'react';
import { InSight } from '../../../api/poll.js';
import { bindingFromEvent } from '../../../shared/shortcuts/binding.js';
import type { ShortcutCommand, ShortcutId } from '../../../shared/shortcuts/commands.js';
import { isTyped } from '../../../shared/shortcuts/dispatch.js';
import { bindingConflicts, checkBinding, setBinding } from '../../../shared/shortcuts/user-bindings.js';

export interface Recording {
  id: ShortcutId;
  /** Why the last key press cannot be used. */
  error?: string;
  /** Other commands have the last shortcut, so the user has to decide. */
  clash?: { binding: string; commands: ShortcutCommand[] };
}

/** If other commands have this shortcut, returns a recording that asks the user. Otherwise sets the shortcut and returns null. */
export function bindUnlessTaken(id: ShortcutId, binding: string | null): Recording | null {
  const commands = binding ? bindingConflicts(id, binding) : [];
  if (binding && commands.length > 0) return { id, clash: { binding, commands } };
  setBinding(id, binding);
  return null;
}

/** Sets the shortcut if it can be used. Returns the new state of the recording, or null if it has ended. */
function record(recording: Recording, press: KeyboardEvent): Recording | null {
  const { id } = recording;
  const alone = !(press.ctrlKey || press.metaKey || press.altKey || press.shiftKey);
  if (alone && press.key === 'Escape') return null;
  if (alone && (press.key === 'Backspace' || press.key === 'Delete')) {
    setBinding(id, null);
    return null;
  }
  const binding = bindingFromEvent(press);
  if (!binding) return recording;
  const error = checkBinding(id, binding);
  return error ? { id, error } : bindUnlessTaken(id, binding);
}

export function useRecording() {
  const [recording, setRecording] = useState<Recording | null>(null);
  // While another tab is shown, it would take the keys that are typed there.
  if (!use(InSight) && recording) setRecording(null);

  useEffect(() => {
    if (!recording) return;
    const listening = new AbortController();
    const { signal } = listening;
    const onKey = (press: KeyboardEvent) => {
      press.preventDefault();
      press.stopImmediatePropagation();
      setRecording(record(recording, press));
    };
    const stop = () => setRecording(null);
    window.addEventListener('keydown', onKey, { capture: true, signal });
    window.addEventListener('blur', stop, { signal });
    // If the user moves to a text field, the next keys are for that field.
    window.addEventListener('focusin', event => isTyped(event) && stop(), { signal });
    return () => listening.abort();
  }, [recording]);

  return [recording, setRecording] as const;
}
