/*
 * Shows the agents and workspace tools detected on this computer, with a button to search again.
 * The first load asks window.qv for the catalogue without forcing a search; the button switches
 * the loader to the forced kind and reloads.
 */
import { useState } from 'react';
import { RefreshCw } from 'lucide-react';
import { useAnswer } from '../../../api/answer.js';
import { loadTools } from '../../../api/tools.js';
import { Button } from '../../../kit/button.js';
import { SettingsRow, SettingsSection } from '../../../kit/settings-rows.js';
import { AgentLabel } from '../AgentLabel.js';

export function InstalledToolsSection() {
  // Starts false, so opening the page doesn't force a search. Nothing sets it back while the
  // section is mounted.
  const [force, setForce] = useState(false);
  // A forced search uses the page's shared catalogue, so that its menus have the new tools, too.
  const { value: catalogue, loading, reload } = useAnswer(() => (force ? loadTools(true) : window.qv.tools(false)), []);
  function scanAgain(): void {
    setForce(true);
    reload();
  }
  // Agents come before workspaces in one list. It's empty until the catalogue arrives, so the
  // section then shows just the scan row.
  const tools = catalogue ? [...catalogue.agents, ...catalogue.workspaces] : [];
  return (
    <SettingsSection title="Installed agents and tools">
      <SettingsRow label="Detected on this computer" hint="Found on your PATH or in their default install folders.">
        <Button icon={<RefreshCw />} busy={loading} onClick={scanAgain}>
          Scan again
        </Button>
      </SettingsRow>
      {tools.map(({ id, name, path, installed }) => (
        <SettingsRow key={id} label={<AgentLabel toolId={id} name={name} />} hint={path}>
          <span className={installed ? 'text-ok-text' : 'text-muted-foreground'}>{installed ? 'Installed' : 'Not found'}</span>
        </SettingsRow>
      ))}
    </SettingsSection>
  );
}
