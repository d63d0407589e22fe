/*
 * Lays out the settings as a list of sections beside the chosen one. The section id is owned by
 * the parent: a click calls onSection, and the new id comes back as a prop. The settings snapshot
 * is loaded once here and handed to the sections that need it, which report changes back through
 * callbacks. Local state only decides whether a narrow pane shows the list or the section.
 */
import { useEffect, useState, type ReactNode } from 'react';
import { Brush, FolderGit2, HardDrive, Keyboard, KeyRound, Plug, SlidersHorizontal, User } from 'lucide-react';
import { useAnswer } from '../../api/answer.js';
import { ListDetail } from '../../kit/list-detail.js';
import { List, NavRow } from '../../kit/list.js';
import { ViewBody } from '../../kit/view.js';
import { AgentBoardIcon } from '../../shared/agents/agent-board-icon.js';
import { SETTINGS_SECTIONS, type SettingsSection } from '../../shared/tabs/settings-sections.js';
import { AccountSection } from './AccountSection.js';
import { AgentAccountsSection } from './AgentAccountsSection.js';
import { AgentsSection } from './agents/AgentsSection.js';
import { BridgeSection } from './BridgeSection.js';
import { CodeFoldersSection } from './CodeFoldersSection.js';
import { GeneralSection } from './GeneralSection.js';
import { ShortcutsSection } from './shortcuts/ShortcutsSection.js';
import { StorageSection } from './storage/StorageSection.js';
import { ThemeSection } from './theme/ThemeSection.js';

export interface SettingsViewProps {
  section: string | undefined;
  onSection: (section: string) => void;
}

export function SettingsView({ section, onSection }: SettingsViewProps) {
  // A missing or unknown id shows the first section, so callers need not check the id they pass.
  const shown = SETTINGS_SECTIONS.find(({ id }) => id === section) ?? SETTINGS_SECTIONS[0];
  const { value: settings, reload, patch } = useAnswer(() => window.qv.settings(), []);
  // What onAgentTracking returns becomes the effect's cleanup, so it has to be a function that
  // ends the subscription. Without it, each new mount would add another listener.
  useEffect(() => window.qv.onAgentTracking(reload), [reload]);
  // A narrow pane has room only for the list or a section. If another screen asks for a section, the list is closed.
  const [listShownOn, setListShownOn] = useState<SettingsSection | null>(null);
  // Changes the loaded snapshot in place of a new request. GeneralSection loses its own state when
  // another section is opened, and reads this value when it comes back.
  const showNotifications = (notifications: boolean) => patch(known => ({ ...known, notifications }));

  // The Record type demands an entry for each section id. Building all the elements is cheap, as
  // React runs only the component of the body that is rendered below, so hidden sections load
  // nothing.
  const sections: Record<SettingsSection, { icon: ReactNode; body: ReactNode }> = {
    general: { icon: <SlidersHorizontal />, body: <GeneralSection settings={settings} onNotifications={showNotifications} /> },
    theme: { icon: <Brush />, body: <ThemeSection /> },
    account: { icon: <User />, body: <AccountSection /> },
    accounts: { icon: <KeyRound />, body: <AgentAccountsSection /> },
    agents: { icon: <AgentBoardIcon />, body: <AgentsSection settings={settings} onChanged={reload} /> },
    folders: { icon: <FolderGit2 />, body: <CodeFoldersSection /> },
    integrations: { icon: <Plug />, body: <BridgeSection /> },
    storage: { icon: <HardDrive />, body: <StorageSection /> },
    shortcuts: { icon: <Keyboard />, body: <ShortcutsSection /> },
  };
  function choose(id: SettingsSection): void {
    // Needed when the user picks the section that is already shown. Its id does not change, so
    // without this line the list would stay open on a narrow pane.
    setListShownOn(null);
    onSection(id);
  }

  const list = (
    <>
      <h1 className="px-4 pt-3 text-lg font-semibold">Settings</h1>
      <List className="min-h-0 flex-1 overflow-y-auto p-2">
        {SETTINGS_SECTIONS.map(({ id, label }) => (
          <NavRow key={id} icon={sections[id].icon} current={id === shown.id} onClick={() => choose(id)}>
            {label}
          </NavRow>
        ))}
      </List>
    </>
  );
  // listShownOn holds the section on which Back was pressed. Back on 'theme' stores 'theme', which
  // equals shown.id and closes the detail. If something then asks for 'agents', the two differ and
  // the detail opens without any reset.
  return (
    <ListDetail
      list={list}
      listLabel="Settings"
      listWidth={192}
      detailOpen={listShownOn !== shown.id}
      onBack={() => setListShownOn(shown.id)}
    >
      <ViewBody key={shown.id} width="text">
        <h2 className="-mt-1 -mb-1 text-lg font-semibold">{shown.label}</h2>
        {sections[shown.id].body}
      </ViewBody>
    </ListDetail>
  );
}
