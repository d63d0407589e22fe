// Takes the next key press as a command's new shortcut.
import { use, useEffect, useState } from 'react';
import { InSight } from '../../../api/poll.js';
import { bindingFromEvent } from '../../../shared/shortcuts/binding.js';
import type { ShortcutCommand, ShortcutId } from '../../../shared/shortcuts/commands.js';
import { isTyped } from '../../../shared/shortcuts/dispatch.js';
import { bindingConflicts, checkBinding, setBinding } from '../../../shared/shortcuts/user-bindings.js';

export interface Recording {
  id: ShortcutId;
  /** Why the last press cannot be used. */
  error?: string;
  /** The last press is taken by other commands, and waits for the user's decision. */
  clash?: { binding: string; commands: ShortcutCommand[] };
}

/** Gives the question to the user where other commands have these keys, or null. */
export function bindUnlessTaken(id: ShortcutId, binding: string | null): Recording | null {
  const commands = binding ? bindingConflicts(id, binding) : [];
  if (binding && commands.length > 0) return { id, clash: { binding, commands } };
  setBinding(id, binding);
  return null;
}

/** Stores the press if it can be used. Gives the recording as it goes on, or null when it has ended. */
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
  // Behind another tab it would swallow what is typed there.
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
    // Whoever goes on in a text field, also one beside the settings, means to write there.
    window.addEventListener('focusin', event => isTyped(event) && stop(), { signal });
    return () => listening.abort();
  }, [recording]);

  return [recording, setRecording] as const;
}
