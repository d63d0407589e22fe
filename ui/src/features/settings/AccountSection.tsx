/*
 * Shows who is signed in, with buttons that open web app pages in workbench tabs and one that
 * signs this computer out. The profile is loaded once on mount, and the name, avatar letter and
 * e-mail are all derived from it on each render. While there is no profile, the row still renders,
 * with 'Signed in' and a '?' avatar.
 */
import { LogOut } from 'lucide-react';
import { useAnswer } from '../../api/answer.js';
import { fetchMyProfile, fullNameOf } from '../../api/profile.js';
import { Avatar } from '../../kit/avatar.js';
import { Button } from '../../kit/button.js';
import { SettingsRow, SettingsSection } from '../../kit/settings-rows.js';
import { useSaving } from '../../shared/fields/use-saving.js';
import { useWorkbench } from '../../stores/workbench.js';

/**
 * getState() reads the store at the moment of the click, so the section does not subscribe to the
 * workbench and does not render again when tabs change.
 */
const openWebTab = (title: string, path: string) => useWorkbench.getState().openTab({ kind: 'web', title, params: { path } });

export function AccountSection() {
  const { value: profile } = useAnswer(fetchMyProfile, []);
  const [signingOut, save] = useSaving();
  const email = profile?.email;
  const name = profile ? fullNameOf({ ...profile, email: '' }) : ''; // the e-mail is shown below
  // Destructuring takes the first character of the name, or of the e-mail if the name is empty. An
  // empty string yields undefined, which the default turns into '?'. With no name and the e-mail
  // 'kim@...', the letter is 'k' and the avatar shows 'K'.
  const [letter = '?'] = name || email || '';
  const person = (
    <div className="flex items-center gap-2.5 py-1">
      <Avatar aria-hidden size="lg" name={name} initials={letter.toUpperCase()} />
      <div className="min-w-0 select-text">
        <div dir="auto" className="truncate font-medium">
          {name || 'Signed in'}
        </div>
        <div className="min-h-lh truncate text-sm text-muted-foreground">{email}</div>
      </div>
    </div>
  );
  return (
    <>
      <SettingsSection title="Profile">
        <SettingsRow label={person}>
          <Button onClick={() => openWebTab('Profile', '/settings/my-profile')}>Edit profile</Button>
        </SettingsRow>
        <SettingsRow label="Workspace settings" hint="Company, members, projects and billing in the Quorvel web app.">
          <Button onClick={() => openWebTab('Workspace settings', '/settings')}>Open</Button>
        </SettingsRow>
      </SettingsSection>
      <SettingsSection title="Session">
        <SettingsRow label="Sign out" hint="Removes this computer's Quorvel sign-in. Agent CLIs keep their own logins.">
          <Button icon={<LogOut />} busy={signingOut} onClick={() => save(() => window.qv.signOut())}>
            Sign out
          </Button>
        </SettingsRow>
      </SettingsSection>
    </>
  );
}
