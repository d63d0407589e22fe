/*
 * Puts together the agent settings page from its sections. Values from the settings snapshot go
 * down as props, and the sections that save them call onChanged so that the owner can refresh the
 * snapshot. The agent profiles are loaded once here and shared by two sections. The preview
 * browser switch stands apart: it reads and writes its own value through window.qv.
 */
import { BROWSER_LIMITS } from '#contract/browser.js';
import type { SettingsSnapshot } from '#contract/settings.js';
import { useAnswer, useAnswerInSight } from '../../../api/answer.js';
import { Checkbox } from '../../../kit/checkbox.js';
import { SettingsRow, SettingsSection } from '../../../kit/settings-rows.js';
import { saveWithToast } from '../../../shared/fields/save-with-toast.js';
import { useSaving } from '../../../shared/fields/use-saving.js';
import { AgentProfilesSection, loadProfiles } from './AgentProfilesSection.js';
import { AgentToolsSection } from './AgentToolsSection.js';
import { HandoffSettingsSection } from './HandoffSettingsSection.js';
import { InstalledToolsSection } from './InstalledToolsSection.js';
import { QaAgentsSection } from './QaAgentsSection.js';
import { WikiLimitSetting } from './WikiLimitSetting.js';

function PreviewBrowserSection() {
  // A failed read counts as false, so the switch then shows scripts as off instead of an error.
  const allowed = useAnswer(() => window.qv.browserAgent.evalEnabled().catch(() => false), []);
  const [, save] = useSaving();
  // The checkbox hands over a value that may not be a plain boolean, so its handler compares with
  // true and anything else turns the permission off.
  const allow = (on: boolean) =>
    save(async () => {
      const stored = await window.qv.browserAgent.setEvalEnabled(on);
      // Shows what the setter answered, not what was clicked, so the checkbox follows the stored
      // state. If the call rejects, the patch is skipped and the previous state stays.
      allowed.patch(() => stored);
    });
  return (
    <SettingsSection
      title="Preview browser"
      description={`Agents can open your local dev server (localhost only) in a preview tab, read the page, take screenshots, click and type up to ${BROWSER_LIMITS.typeChars} characters per step, and file bugs. A banner shows while they do, with a Stop button.`}
    >
      <SettingsRow
        label="Let agents run scripts in the preview"
        hint="Allows browser_eval: any JavaScript in the preview page. Off by default."
      >
        <Checkbox
          aria-label="Let agents run scripts in the preview"
          checked={allowed.value ?? false}
          disabled={allowed.loading}
          onCheckedChange={on => allow(on === true)}
        />
      </SettingsRow>
    </SettingsSection>
  );
}

/**
 * While settings is undefined, tracking shows as unchecked, and the toolset and wiki limit
 * sections fall back to their own default values.
 */
export function AgentsSection({ settings, onChanged }: { settings: SettingsSnapshot | undefined; onChanged: () => void }) {
  // One answer serves both the profile list and the handoff menu. Removing an agent in the list
  // patches this answer, so the agent leaves the menu as well without another request.
  const profiles = useAnswerInSight(loadProfiles, [], { keptAs: 'assignable agents' });
  const track = (on: boolean) => saveWithToast(() => window.qv.setAgentTracking(on));
  return (
    <>
      <SettingsSection
        title="Session tracking"
        description="Reads Claude Code and Codex session files on this computer to report status, active time and tokens to the Agent Board. Quorvel never reads, stores or uses the agents' own logins."
      >
        <SettingsRow label="Track agent sessions" hint="Sessions started from a task or a task worktree are linked to that task.">
          <Checkbox
            aria-label="Track agent sessions"
            checked={settings?.agentTracking ?? false}
            onCheckedChange={on => track(on === true)}
          />
        </SettingsRow>
      </SettingsSection>
      <AgentProfilesSection profiles={profiles} />
      <QaAgentsSection />
      <HandoffSettingsSection profiles={profiles.value?.active} />
      <PreviewBrowserSection />
      <AgentToolsSection value={settings?.agentQuorvelTools} onChanged={onChanged} />
      <WikiLimitSetting value={settings?.agentWikiPageLimit} onChanged={onChanged} />
      <InstalledToolsSection />
    </>
  );
}
