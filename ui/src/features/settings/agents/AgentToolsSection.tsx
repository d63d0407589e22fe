/*
 * Lets the user choose which Quorvel tools an agent started without a task gets. The choice goes
 * to the app through window.qv, and onChanged then tells the parent. The select shows the value
 * prop and holds no copy, so a new choice appears once the parent passes it down.
 */
import { AGENT_TOOLSETS, type AgentToolset } from '#contract/settings.js';
import { Select } from '../../../kit/select.js';
import { SettingsRow, SettingsSection } from '../../../kit/settings-rows.js';
import { toast } from '../../../kit/toaster.js';
import { useSaving } from '../../../shared/fields/use-saving.js';

/**
 * The Record type makes the compiler demand a label and a hint for each toolset, so a mode added
 * to the contract can't be left without texts.
 */
const TOOLSET_TEXTS: Record<AgentToolset, { label: string; hint: string }> = {
  off: { label: 'Off', hint: 'Agents start as the plain CLI with your own MCP servers. No Quorvel tools, no extra tokens.' },
  on_demand: {
    label: 'On demand',
    hint: 'Agents start as the plain CLI plus two small tools, so "add this to the task" or "write it to the wiki" still works when you ask.',
  },
  full: { label: 'Always', hint: 'Agents start with the task, project and wiki tools listed, as agents started from a task do.' },
};
/**
 * Takes its order from AGENT_TOOLSETS, not from the texts above.
 */
const OPTIONS = AGENT_TOOLSETS.map(value => ({ value, label: TOOLSET_TEXTS[value].label }));

export function AgentToolsSection({
  value = 'on_demand',
  onChanged,
}: {
  value: AgentToolset | undefined;
  onChanged: () => void;
}) {
  const [saving, save] = useSaving();
  // The toast and onChanged come after the await, so a rejected call announces nothing and leaves
  // the old value selected.
  const choose = (toolset: string) =>
    save(async () => {
      await window.qv.setAgentQuorvelTools(toolset);
      toast.success('Saved. New agent sessions use it.');
      onChanged();
    });
  return (
    <SettingsSection
      title="Quorvel tools"
      description="Tasks and the wiki are optional. Choose what an agent you start on its own gets; agents started from a task always get the task and wiki tools."
    >
      <SettingsRow label="Tools for agents without a task" hint={TOOLSET_TEXTS[value].hint}>
        <Select
          className="w-40"
          aria-label="Tools for agents without a task"
          options={OPTIONS}
          value={value}
          busy={saving}
          onChange={choose}
        />
      </SettingsRow>
    </SettingsSection>
  );
}
