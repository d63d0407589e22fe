/*
 * Holds the notification switch, the connections, the server link and the update check. The
 * settings come from the parent and may still be undefined, so the rows render without them at
 * first. A switched notification setting is shown at once from local state, then saved, and passed
 * to the parent only after the save succeeds.
 */
import { useState } from 'react';
import { ExternalLink, RefreshCw } from 'lucide-react';
import type { SettingsSnapshot } from '#contract/settings.js';
import { Button } from '../../kit/button.js';
import { Checkbox } from '../../kit/checkbox.js';
import { SettingsRow, SettingsSection } from '../../kit/settings-rows.js';
import { toast } from '../../kit/toaster.js';
import { saveWithToast } from '../../shared/fields/save-with-toast.js';
import { useSaving } from '../../shared/fields/use-saving.js';
import { openExternal } from '../../shared/tabs/open-external.js';
import { ConnectionsSection } from './ConnectionsSection.js';

/**
 * Any result other than the three named ones is reported as a failure. One trailing full stop is
 * cut from the error, since the message adds its own: 'Offline.' gives 'Could not check for
 * updates: Offline. It will try again...'. A missing or empty error becomes 'unknown error'.
 */
async function checkForUpdates(): Promise<void> {
  const { result, version, error } = await window.qv.update.check();
  if (result === 'current') toast.success(`You're up to date (version ${version}).`);
  else if (result === 'updating')
    toast.success(`Quorvel ${version} is downloading. You'll be asked to restart when it is ready.`);
  else if (result === 'dev') toast.info('Updates are only available in installed builds.');
  else
    toast.error(
      `Could not check for updates: ${error?.replace(/\.$/, '') || 'unknown error'}. It will try again in a few minutes.`,
    );
}

interface GeneralSectionProps {
  settings: SettingsSnapshot | undefined;
  /** Called with the saved value, since the settings' data outlives this section. */
  onNotifications: (on: boolean) => void;
}

export function GeneralSection({ settings, onNotifications }: GeneralSectionProps) {
  // Undefined until the user clicks the checkbox, so that the saved setting shows through.
  const [switched, setSwitched] = useState<boolean>();
  const [checking, check] = useSaving();
  // The user's click wins over the saved setting, and the box is checked while neither is known.
  // The ?? operator matters here: with settings at true and a click to false, || would skip the
  // false and keep the box checked.
  const notifications = switched ?? settings?.notifications ?? true;
  async function switchNotifications(on: boolean): Promise<void> {
    // Set before the save, so the checkbox reacts without waiting for the main process.
    setSwitched(on);
    // A failed save puts the box back: switching to true and failing sets false again. The parent
    // is not told in that case, so its copy keeps the old value.
    if (await saveWithToast(() => window.qv.setNotifications(on))) onNotifications(on);
    else setSwitched(!on);
  }
  return (
    <>
      <SettingsSection
        title="Notifications"
        description="Show a system notification when a Home chat reply finishes or fails, or an agent needs attention or finishes, while this window is not in focus."
      >
        <SettingsRow label="Desktop notifications" hint={notifications ? 'On' : 'Off'}>
          <Checkbox
            aria-label="Desktop notifications"
            checked={notifications}
            onCheckedChange={on => void switchNotifications(on === true)}
          />
        </SettingsRow>
      </SettingsSection>
      <ConnectionsSection serverUrl={settings?.serverUrl} />
      <SettingsSection title="Server">
        <SettingsRow label="Quorvel server" hint={settings?.serverUrl}>
          <Button icon={<ExternalLink />} onClick={() => settings && openExternal(settings.serverUrl)}>
            Open in browser
          </Button>
        </SettingsRow>
        <SettingsRow label="App version" hint={settings?.version}>
          <Button icon={<RefreshCw />} busy={checking} onClick={() => check(checkForUpdates)}>
            Check for updates
          </Button>
        </SettingsRow>
      </SettingsSection>
    </>
  );
}
