/*
 * Shows the addresses of the app's local MCP server and REST API, each with a copy button. The
 * bridge's details are requested once on mount, and the answer decides between placeholders, a
 * 'not running' row and the address rows.
 */
import { Copy } from 'lucide-react';
import { useAnswer } from '../../api/answer.js';
import { IconButton } from '../../kit/icon-button.js';
import { RowsPlaceholder } from '../../kit/placeholders.js';
import { SettingsRow, SettingsSection } from '../../kit/settings-rows.js';
import { copyToClipboard } from '../../shared/markup/copy.js';

/**
 * The same string is shown as the hint and copied, so the user gets exactly the address on screen.
 */
const AddressRow = ({ label, address, copyLabel }: { label: string; address: string; copyLabel: string }) => (
  <SettingsRow label={label} hint={address}>
    <IconButton label={copyLabel} icon={<Copy />} onClick={() => copyToClipboard(address)} />
  </SettingsRow>
);

export function BridgeSection() {
  // The error is not read here, so a failed request without a value ends in the same 'not running'
  // row as an empty answer. That row waits for loading to end, otherwise it would flash on every
  // opening.
  const { value: bridge, loading } = useAnswer(() => window.qv.bridgeInfo(), []);
  return (
    <SettingsSection
      title="Local MCP server and REST API"
      description="Runs only on this computer while the app is open, with a new access token each launch. Claude Code and Codex started from the app are connected automatically; other tools read QUORVEL_MCP_URL, QUORVEL_API_URL and QUORVEL_API_TOKEN from the terminal environment."
    >
      {loading && <RowsPlaceholder rows={3} twoLines />}
      {!loading && !bridge && <SettingsRow label="The bridge is not running." hint="Restart the app to start it." />}
      {bridge && (
        <>
          <AddressRow label="MCP endpoint" address={bridge.mcpUrl} copyLabel="Copy MCP endpoint" />
          <AddressRow label="REST API" address={bridge.apiUrl} copyLabel="Copy REST API URL" />
          <SettingsRow
            label="Tools"
            hint="The full Quorvel MCP catalog: projects, tasks, sprints, epics, comments, checklists, timelogs, defects and tests"
          />
        </>
      )}
    </SettingsSection>
  );
}
