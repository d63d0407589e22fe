/*
 * Shows the user's row in the sidebar and the menu that opens above it. The entries lead three
 * ways: settings pages open through openSettings, the workspace settings become a web tab in the
 * workbench, and the browser and signing out go through window.qv. The theme is chosen in a
 * submenu that reads and writes the theme store directly. The menu keeps no state of its own;
 * name, email and server come in as props, and the row has a fallback for an empty name or email.
 */
import {
  Bot,
  ChevronsUpDown,
  ExternalLink,
  Keyboard,
  LogOut,
  Settings,
  SlidersHorizontal,
  SunMoon,
  UserRound,
} from 'lucide-react';
import { THEME_SOURCES, type ThemeSource } from '#contract/shell.js';
import { Avatar } from '../../kit/avatar.js';
import { cx } from '../../kit/cx.js';
import { Menu } from '../../kit/menu.js';
import { openSettings } from '../../shared/tabs/open-settings.js';
import { useThemeMode } from '../../stores/theme-mode.js';
import { useWorkbench } from '../../stores/workbench.js';
import { sidebarRow } from './SidebarRow.js';

/**
 * The Record type demands a label for every theme source, so a new source does not compile until
 * it has one. The order in the menu comes from THEME_SOURCES, not from here.
 */
const themeLabels: Record<ThemeSource, string> = { system: 'System', light: 'Light', dark: 'Dark' };

/** Mounted with the submenu, so it reads the current mode. */
function ThemeChoices() {
  // The radio group reports a plain string. The cast to ThemeSource holds because the values of
  // the items come from THEME_SOURCES.
  const { theme, setTheme } = useThemeMode();
  return (
    <Menu.RadioGroup value={theme} onValueChange={mode => setTheme(mode as ThemeSource)}>
      {THEME_SOURCES.map(mode => (
        <Menu.RadioItem key={mode} value={mode}>
          {themeLabels[mode]}
        </Menu.RadioItem>
      ))}
    </Menu.RadioGroup>
  );
}

/**
 * Any of the three may be empty. Without a name the row reads "Account", without an email its
 * second line is left out, and without a server the browser entry is disabled.
 */
export interface AccountMenuProps {
  userName: string;
  userEmail: string;
  /** Empty until it is known. */
  serverOrigin: string;
}

export function AccountMenu({ userName, userEmail, serverOrigin }: AccountMenuProps) {
  const openTab = useWorkbench(state => state.openTab);
  // Destructuring takes the first whole character, even one that needs two UTF-16 units, where
  // userName[0] would cut it in half. An empty name yields nothing, so the default "?" applies;
  // "ada" gives "a", shown as "A".
  const [initial = '?'] = userName;
  return (
    <Menu.Root>
      <Menu.Trigger className={cx(sidebarRow, 'h-10')}>
        <Avatar aria-hidden name={userName || 'Account'} initials={initial.toUpperCase()} size="md" />
        <span className="min-w-0 flex-1 text-sm">
          <span className="block truncate font-medium">{userName || 'Account'}</span>
          {userEmail && <span className="block truncate text-xs text-muted-foreground">{userEmail}</span>}
        </span>
        <ChevronsUpDown className="size-3 text-muted-foreground" />
      </Menu.Trigger>
      <Menu.Content side="top" align="start" className="w-56">
        <Menu.Label>
          <span className="truncate">{userEmail || userName || 'Account'}</span>
        </Menu.Label>
        <Menu.Separator />
        <Menu.Item icon={<Settings />} onSelect={() => openSettings('general')}>
          Settings
        </Menu.Item>
        <Menu.Item icon={<Keyboard />} onSelect={() => openSettings('shortcuts')}>
          Keyboard shortcuts
        </Menu.Item>
        <Menu.Item icon={<UserRound />} onSelect={() => openSettings('account')}>
          Profile
        </Menu.Item>
        <Menu.Item icon={<Bot />} onSelect={() => openSettings('agents')}>
          Agents and tracking
        </Menu.Item>
        <Menu.Sub>
          <Menu.SubTrigger icon={<SunMoon />}>Theme</Menu.SubTrigger>
          <Menu.SubContent>
            <ThemeChoices />
          </Menu.SubContent>
        </Menu.Sub>
        <Menu.Separator />
        <Menu.Item
          icon={<SlidersHorizontal />}
          onSelect={() => openTab({ kind: 'web', title: 'Workspace settings', params: { path: '/settings' } })}
        >
          Workspace settings
        </Menu.Item>
        <Menu.Item
          icon={<ExternalLink />}
          disabled={!serverOrigin}
          onSelect={() => void window.qv.openExternal(serverOrigin).catch(() => {})}
        >
          Open Quorvel in browser
        </Menu.Item>
        <Menu.Separator />
        <Menu.Item icon={<LogOut />} onSelect={() => void window.qv.signOut().catch(() => {})}>
          Sign out
        </Menu.Item>
      </Menu.Content>
    </Menu.Root>
  );
}
