/*
 * Lists the keyboard shortcuts by group, with a search, a reset for all and a switch for
 * single-key shortcuts. Current bindings come from a hook, are turned into key lists, and serve
 * both the search and the rows. The recording state is kept here and not in the rows, so at most
 * one command is recorded at a time.
 */
import { useState } from 'react';
import { SearchX, Undo2 } from 'lucide-react';
import { searchFor } from '#contract/text.js';
import { Button } from '../../../kit/button.js';
import { Checkbox } from '../../../kit/checkbox.js';
import { EmptyState } from '../../../kit/empty-state.js';
import { SearchField } from '../../../kit/search-field.js';
import { SettingsRow, SettingsSection } from '../../../kit/settings-rows.js';
import { bindingKeys } from '../../../shared/shortcuts/binding.js';
import { SHORTCUTS, type ShortcutCommand } from '../../../shared/shortcuts/commands.js';
import { MOD_KEY_LABEL, SHORTCUT_GROUPS } from '../../../shared/shortcuts/platform-keys.js';
import {
  hasCustomBindings,
  resetAllBindings,
  setSingleKeyShortcuts,
  singleKeyShortcutsOn,
  useBindings,
} from '../../../shared/shortcuts/user-bindings.js';
import { ShortcutRow } from './ShortcutRow.js';
import { useRecording } from './use-recording.js';

function SingleKeySwitch() {
  // Passes the function itself, so React calls it once for the first render. Later changes must go
  // through change, which updates this copy and the stored setting together.
  const [on, setOn] = useState(singleKeyShortcutsOn);
  function change(next: boolean): void {
    setOn(next);
    setSingleKeyShortcuts(next);
  }
  return (
    <SettingsSection
      title="Single-key shortcuts"
      description="Press one letter to go to a view, for example T for Tasks. Change a key below, or turn them all off here."
    >
      <SettingsRow label="Go to a view with one key" hint={on ? 'On' : 'Off'}>
        <Checkbox aria-label="Single-key shortcuts" checked={on} onCheckedChange={next => change(next === true)} />
      </SettingsRow>
    </SettingsSection>
  );
}

export function ShortcutsSection() {
  // Subscribes the section to the bindings. A change made by a row or by the reset renders the
  // list again, which also refreshes the disabled state of the reset button.
  const bindings = useBindings();
  const [search, setSearch] = useState('');
  const [recording, setRecording] = useRecording();
  // Keys written on the command itself win over the user's bindings. The rest are looked up by
  // command id.
  const keysOf = (command: ShortcutCommand) => command.keys ?? bindingKeys(bindings[command.id]);
  const isFound = searchFor(search);
  // Searches the label and the keys joined by spaces, so a command can be found by what it does or
  // by what is pressed.
  const matching = SHORTCUTS.filter(command => isFound(command.label, keysOf(command).join(' ')));
  // Keeps the group order of SHORTCUT_GROUPS and the command order of SHORTCUTS. Groups left empty
  // by the search are dropped when rendering, so no heading stands without rows.
  const groups = SHORTCUT_GROUPS.map(group => ({ ...group, commands: matching.filter(command => command.group === group.id) }));
  function resetAll(): void {
    // Ends a running recording as well; otherwise a row could go on showing a clash with a binding
    // that the reset has just changed.
    setRecording(null);
    resetAllBindings();
  }
  // Each row gets the recording just when its id matches, and null otherwise. Clicking a second
  // shortcut replaces the shared state, so the first row stops recording by itself.
  return (
    <>
      <SingleKeySwitch />
      <div className="mt-2 flex flex-col gap-2">
        <div className="flex gap-2">
          <SearchField label="Search shortcuts" className="flex-1" value={search} onChange={setSearch} />
          <Button icon={<Undo2 />} disabled={!hasCustomBindings()} onClick={resetAll}>
            Reset all
          </Button>
        </div>
        <p className="text-sm text-muted-foreground">
          Click a shortcut, then press the new keys. On the Agent Board, {MOD_KEY_LABEL}+K searches the board; rebind the command
          palette to use it there.
        </p>
      </div>
      {matching.length === 0 && <EmptyState icon={<SearchX />} title="No shortcut matches." />}
      {groups
        .filter(({ commands }) => commands.length > 0)
        .map(({ id, commands, ...heading }) => (
          <SettingsSection key={id} {...heading}>
            {commands.map(command => (
              <ShortcutRow
                key={command.id}
                command={command}
                keys={keysOf(command)}
                recording={recording?.id === command.id ? recording : null}
                onRecording={setRecording}
              />
            ))}
          </SettingsSection>
        ))}
    </>
  );
}
