/*
 * Edits how this user receives handed-over work: what happens on arrival, which agent takes it,
 * and whether merges are watched to offer deploys. All values live in the handoff settings store,
 * and each control writes its change there at once, without a save button. The profiles prop
 * serves just to fill and check the agent menu.
 */
import type { AgentProfile } from '../../../api/agent-board-records.js';
import { Checkbox } from '../../../kit/checkbox.js';
import { Field } from '../../../kit/field.js';
import { Select } from '../../../kit/select.js';
import { SettingsRow, SettingsSection } from '../../../kit/settings-rows.js';
import { TextArea } from '../../../kit/text-area.js';
import { agentOption } from '../../../shared/agents/agent-profiles.js';
import { DEFAULT_DEPLOY_INSTRUCTIONS, useHandoffSettings } from '../../../stores/handoff-settings.js';

/**
 * The const assertion keeps the values as literal types. The select reports a plain string, so its
 * handler looks the string up here to get a typed value back, and keeps the current pickup if
 * nothing matches.
 */
const PICKUP_OPTIONS = [
  { value: 'ask', label: 'Ask me first' },
  { value: 'auto', label: 'Start the agent' },
  { value: 'off', label: 'Only notify me' },
] as const;
/**
 * Stands in the menu for a stored profileId of null. Profile ids are numbers, so none can read as
 * this word: a stored 7 is shown as "7" and turned back with Number, while "task" is turned back
 * into null.
 */
const TASKS_AGENT = 'task';

/** `profiles` is undefined until they are loaded. */
export function HandoffSettingsSection({ profiles }: { profiles: readonly AgentProfile[] | undefined }) {
  // Instructions are stored on every keystroke and may be empty while typing. Leaving the field
  // with nothing but spaces restores the default text. Turning watchMerges off hides the field but
  // keeps the text.
  const { pickup, profileId, watchMerges, deployInstructions, set } = useHandoffSettings();
  // Profiles without a CLI are left out of the menu, so a chosen agent that has lost its CLI is
  // treated below like a removed one. The store keeps its profileId in both cases; just the shown
  // choice changes.
  const agents = profiles?.filter(profile => profile.cli);
  // If the chosen agent was removed, the task's own agent takes over work.
  const isRemoved = agents?.every(({ id }) => id !== profileId);
  // Until the profiles are loaded, isRemoved is undefined, not true. A stored id then matches no
  // option and the menu shows its placeholder, instead of wrongly claiming that the task's agent
  // is chosen. With a loaded but empty list, every() is true and the task's agent is shown.
  return (
    <SettingsSection
      title="Handoffs"
      description="When a teammate or their agent hands a task to you, you get an email, a desktop notification and an inbox row. Agents read the handoff first and hand the task on when they finish, so work moves through the team on the task's handoff page in the wiki."
    >
      <SettingsRow
        label="When work is handed to me"
        hint="Start the agent opens it on the task's branch without asking. Deploys and merged pull requests always ask first."
      >
        <Select
          className="w-40"
          aria-label="When work is handed to me"
          options={PICKUP_OPTIONS}
          value={pickup}
          onChange={chosen => set({ pickup: PICKUP_OPTIONS.find(({ value }) => value === chosen)?.value ?? pickup })}
        />
      </SettingsRow>
      <SettingsRow
        label="Agent that picks up work"
        hint="The task's agent uses its QA agent for QA handoffs and its assigned agent for the rest."
      >
        <Select
          className="w-40"
          aria-label="Agent that picks up work"
          options={[{ value: TASKS_AGENT, label: "The task's agent" }, ...(agents ?? []).map(agentOption)]}
          value={isRemoved || profileId === null ? TASKS_AGENT : String(profileId)}
          placeholder="Not loaded"
          onChange={chosen => set({ profileId: chosen === TASKS_AGENT ? null : Number(chosen) })}
        />
      </SettingsRow>
      <SettingsRow
        label="Offer deploys when merged"
        hint="Watches the pull request of work handed to you as ready to merge or deploy, in the project's code folder on this computer."
      >
        <Checkbox
          aria-label="Offer deploys when merged"
          checked={watchMerges}
          onCheckedChange={on => set({ watchMerges: on === true })}
        />
      </SettingsRow>
      {watchMerges && (
        <Field label="Deploy agent instructions" className="p-3">
          <TextArea
            dir="auto"
            rows={4}
            value={deployInstructions}
            onChange={event => set({ deployInstructions: event.target.value })}
            onBlur={() => deployInstructions.trim() || set({ deployInstructions: DEFAULT_DEPLOY_INSTRUCTIONS })}
          />
        </Field>
      )}
    </SettingsSection>
  );
}
