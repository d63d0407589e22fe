/*
 * Lists the active agent profiles with controls to add, edit and remove them. loadProfiles
 * supplies the answer, which the caller loads and passes in, so other sections can share it. A
 * successful removal takes the profile out of that answer locally, while a change made in the
 * dialog triggers a reload. Which dialog is open, if any, depends on one piece of state that the
 * row and add buttons set.
 */
import { useState } from 'react';
import { Pencil, Plus, Trash2 } from 'lucide-react';
import { agentName } from '#contract/agent-tools.js';
import type { AgentProfile } from '../../../api/agent-board-records.js';
import { deleteAgentProfile, fetchAgentProfiles } from '../../../api/agent-board.js';
import type { Answer } from '../../../api/answer.js';
import { Badge } from '../../../kit/badge.js';
import { Button } from '../../../kit/button.js';
import { IconButton } from '../../../kit/icon-button.js';
import { RowsPlaceholder } from '../../../kit/placeholders.js';
import { SettingsRow, SettingsSection } from '../../../kit/settings-rows.js';
import { profileIconId } from '../../../shared/agents/agent-icons.js';
import { modelLabel } from '../../../shared/agents/models.js';
import { useSaving } from '../../../shared/fields/use-saving.js';
import { AgentLabel } from '../AgentLabel.js';
import { AgentProfileDialog } from './AgentProfileDialog.js';

/**
 * Drops inactive profiles here, so every reader of the answer sees the same assignable list. The
 * limits travel along because the dialog gets both through a spread of the answer.
 */
export async function loadProfiles() {
  const { profiles, limits } = await fetchAgentProfiles();
  return { active: profiles.filter(profile => profile.is_active), limits };
}

/**
 * Edit depends on can_edit alone, while Remove also needs a profile that isn't built in. onRemoved
 * runs after the delete has succeeded, so a failed delete leaves the row in the list.
 */
function ProfileRow({ profile, onEdit, onRemoved }: { profile: AgentProfile; onEdit: () => void; onRemoved: () => void }) {
  const { id, name, cli, model, is_builtin, can_edit } = profile;
  // Each row has its own saving state, so removing one agent doesn't turn the buttons of the
  // others busy.
  const [removing, save] = useSaving();
  const label = (
    <AgentLabel toolId={profileIconId(profile)} name={name}>
      {!is_builtin && <Badge>Custom</Badge>}
    </AgentLabel>
  );
  // Empty parts are filtered out before joining, so a profile without a model label shows just its
  // CLI, with no separator left dangling.
  const hint = [cli ? agentName(cli) : 'No CLI on this computer', modelLabel(model)].filter(Boolean).join(' · ');
  return (
    <SettingsRow label={label} hint={hint}>
      {can_edit && <IconButton label={`Edit ${name}`} tooltip="Edit" icon={<Pencil />} onClick={onEdit} />}
      {can_edit && !is_builtin && (
        <IconButton
          label={`Remove ${name}`}
          tooltip="Remove"
          icon={<Trash2 />}
          busy={removing}
          onClick={() => save(() => deleteAgentProfile(id).then(onRemoved))}
        />
      )}
    </SettingsRow>
  );
}

export function AgentProfilesSection({ profiles }: { profiles: Answer<Awaited<ReturnType<typeof loadProfiles>>> }) {
  const { value: agents, error, loading, reload, patch } = profiles;
  // Filters by id on the latest known answer rather than on the rendered list, so two removals in
  // quick succession don't bring each other's row back.
  const drop = (removed: AgentProfile) =>
    patch(known => ({ ...known, active: known.active.filter(({ id }) => id !== removed.id) }));
  // Undefined means closed, and a null profile means a new agent. The dialog looks the profile up
  // again by id in the active list, so a reload gives it the fresh record; if the id is gone, it
  // keeps the one the user opened.
  const [editing, setEditing] = useState<{ profile: AgentProfile | null }>();
  return (
    <SettingsSection
      title="Assignable agents"
      description="Agents your company can assign to tasks and spin off from an AI thread. Add a custom agent for any CLI or model, such as an open-source model through OpenCode."
    >
      {error && (
        <SettingsRow label="Agents unavailable" error={error}>
          <Button busy={loading} onClick={reload}>
            Retry
          </Button>
        </SettingsRow>
      )}
      {!agents && !error && <RowsPlaceholder rows={3} twoLines />}
      {agents?.active.map(profile => (
        <ProfileRow key={profile.id} profile={profile} onEdit={() => setEditing({ profile })} onRemoved={() => drop(profile)} />
      ))}
      <SettingsRow label="Add a custom agent" hint="Name it, pick the CLI it runs on, and optionally a model and instructions.">
        <Button icon={<Plus />} disabled={!agents} onClick={() => setEditing({ profile: null })}>
          Add agent
        </Button>
      </SettingsRow>
      {editing && agents && (
        <AgentProfileDialog
          {...agents}
          profile={agents.active.find(({ id }) => id === editing.profile?.id) ?? editing.profile}
          onChanged={reload}
          onClose={() => setEditing(undefined)}
        />
      )}
    </SettingsSection>
  );
}
