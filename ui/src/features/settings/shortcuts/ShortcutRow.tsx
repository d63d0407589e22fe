/*
 * Shows one command with its keys and lets the user change, reset or reassign them. The row holds
 * no state: the parent passes the recording in, and the row asks for changes through onRecording.
 * A clash in the recording brings up the buttons to replace the other binding or cancel.
 */
import { RotateCcw } from 'lucide-react';
import { Button } from '../../../kit/button.js';
import { IconButton } from '../../../kit/icon-button.js';
import { KeyHint } from '../../../kit/key-hint.js';
import { SettingsRow } from '../../../kit/settings-rows.js';
import { bindingText } from '../../../shared/shortcuts/binding.js';
import type { ShortcutCommand } from '../../../shared/shortcuts/commands.js';
import { defaultBinding, isCustomBinding, setBinding } from '../../../shared/shortcuts/user-bindings.js';
import { bindUnlessTaken, type Recording } from './use-recording.js';

/**
 * A clash wins over a plain error, and its message names all commands that hold the keys.
 */
const problemIn = ({ error, clash }: Recording) =>
  clash ? `${bindingText(clash.binding)} is already used by ${clash.commands.map(({ label }) => label).join(', ')}.` : error;

interface ShortcutRowProps {
  command: ShortcutCommand;
  /**
   * Already resolved by the parent. An empty list shows as "Not set".
   */
  keys: readonly string[];
  /** Null unless this command is being recorded. */
  recording: Recording | null;
  /**
   * An object with this command's id starts a recording, and null ends it.
   */
  onRecording: (recording: Recording | null) => void;
}

export function ShortcutRow({ command: { id, label, fixed }, keys, recording, onRecording }: ShortcutRowProps) {
  const caps =
    keys.length > 0 ? (
      <KeyHint keys={keys.join('+')} className="align-middle" />
    ) : (
      <span className="font-normal text-muted-foreground">Not set</span>
    );
  // Returns before any button is built, so a fixed command can't be recorded or reset.
  if (fixed)
    return (
      <SettingsRow label={label}>
        <span className="px-[11px] text-muted-foreground">{caps}</span>
      </SettingsRow>
    );

  const clash = recording?.clash;
  // Frees the keys from the other commands first, then assigns them here and ends the recording.
  // The button for it is hidden if one of the holders is fixed, since that command must keep its
  // keys.
  function replace({ binding, commands }: NonNullable<typeof clash>): void {
    for (const other of commands) setBinding(other.id, null);
    setBinding(id, binding);
    onRecording(null);
  }
  // Reset goes through bindUnlessTaken, because another command may have taken the default keys
  // meanwhile. Its result becomes the recording, so a clash it returns is shown in this row like
  // one from typed keys.
  return (
    <SettingsRow
      label={label}
      hint={recording && 'Press the new keys. Esc cancels, Backspace clears.'}
      error={recording && problemIn(recording)}
    >
      {clash && !clash.commands.some(other => other.fixed) && <Button onClick={() => replace(clash)}>Replace</Button>}
      {clash && (
        <Button kind="quiet" onClick={() => onRecording(null)}>
          Cancel
        </Button>
      )}
      {!recording && isCustomBinding(id) && (
        <IconButton
          label={`Reset ${label}`}
          tooltip="Reset to default"
          icon={<RotateCcw />}
          onClick={() => onRecording(bindUnlessTaken(id, defaultBinding(id)))}
        />
      )}
      <Button
        aria-label={`Change shortcut for ${label}`}
        aria-description={keys.join(' ') || 'Not set'}
        className={recording ? 'outline-2 outline-ring' : undefined}
        onClick={() => onRecording(recording ? null : { id })}
      >
        {recording ? 'Press keys...' : caps}
      </Button>
    </SettingsRow>
  );
}
