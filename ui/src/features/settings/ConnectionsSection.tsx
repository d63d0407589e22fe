/*
 * Shows the sign-ins to the desktop server and to v4, and connects or disconnects v4. Both the v4
 * status and the desktop profile are read through useAnswerInSight, and the hints, button label
 * and warnings are derived from those two answers. Switching v4 always ends by reading its status
 * again, so the row does not rely on the result of the click.
 */
import { useAnswerInSight } from '../../api/answer.js';
import { fetchMyProfile } from '../../api/profile.js';
import { Button } from '../../kit/button.js';
import { SettingsRow, SettingsSection } from '../../kit/settings-rows.js';
import { saveWithToast } from '../../shared/fields/save-with-toast.js';
import { useSaving } from '../../shared/fields/use-saving.js';
import { connectV4, useV4Session } from '../../stores/v4-session.js';
import { RowWarning } from './RowWarning.js';

function signedInTo(address: string, who: string | undefined): string {
  // URL.parse returns null for a malformed address instead of throwing, and the raw text is shown
  // then. The host leaves out scheme and path but keeps an explicit non-default port.
  const host = URL.parse(address)?.host ?? address;
  return who ? `Signed in to ${host} as ${who}` : `Signed in to ${host}`;
}

export function ConnectionsSection({ serverUrl }: { serverUrl: string | undefined }) {
  const { hasEnded } = useV4Session();
  // A change of hasEnded is passed on as a reason to read the status again, so the row need not
  // wait for the next click.
  const status = useAnswerInSight(() => window.qv.liveStatus(), [], { reloadOn: hasEnded });
  const { value: profile, error: desktopTrouble } = useAnswerInSight(fetchMyProfile, []);
  const [busy, save] = useSaving();
  const v4 = status.value?.signedIn ? status.value : undefined;
  const trouble = status.value?.trouble;
  // A connection with trouble still counts as connected. If signedIn is false but trouble is set,
  // the button says 'Disconnect' and the row's error begins with 'Connected.'.
  const isConnected = v4 !== undefined || trouble !== undefined;
  // Either e-mail may be undefined. The warning below needs both, and ignores case, so 'Kim@...'
  // and 'kim@...' count as the same person.
  const [desktopEmail, v4Email] = [profile?.email, v4?.user?.email];
  // When the connection has changed, the main process reloads the page, unless the user wants running work to continue.
  async function switchV4(): Promise<void> {
    // Signing out goes through save(), which shares its busy state with the button.
    if (isConnected) await save(() => window.qv.liveSignOut());
    // A click on the app hides v4's login window. "Connect" then brings it back to the front, so the button never waits.
    else await saveWithToast(connectV4);
    status.reload();
  }
  const v4Hint = () => {
    // Uses || for the e-mail, so an empty string also falls through to the name.
    if (v4) return signedInTo(v4.origin, v4Email || v4.user?.name || 'you');
    // 'Checking...' appears only before the first answer. A later reload keeps the previous text
    // instead of flickering.
    return status.loading && !status.value ? 'Checking...' : 'Not connected. Connect to see and edit your v4 projects.';
  };
  return (
    <SettingsSection
      title="Connections"
      description="Projects from v4 production are read and written on v4; projects created here stay on the desktop server. The wiki follows each project's server; Agent Board is on the desktop server."
    >
      <SettingsRow
        label="Desktop server"
        hint={serverUrl && profile ? signedInTo(serverUrl, desktopEmail) : 'Signed in'}
        error={desktopTrouble && `Signed in. ${desktopTrouble}`}
      >
        {!desktopTrouble && <span className="text-muted-foreground">Connected</span>}
      </SettingsRow>
      <SettingsRow label="v4 production" hint={v4Hint()} error={trouble && `Connected. ${trouble}`}>
        <Button busy={busy || status.loading} onClick={() => void switchV4()}>
          {isConnected ? 'Disconnect' : 'Connect'}
        </Button>
      </SettingsRow>
      {desktopEmail && v4Email && desktopEmail.toLowerCase() !== v4Email.toLowerCase() && (
        <RowWarning>
          You are signed in with different emails ({desktopEmail} here, {v4Email} on v4). Agents and changes will appear under two
          different people.
        </RowWarning>
      )}
    </SettingsSection>
  );
}
