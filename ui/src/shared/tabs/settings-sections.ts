/** The sections of the settings screen. Their ids are used as the `section` of its tab. */
export const SETTINGS_SECTIONS = [
  { id: 'general', label: 'General' },
  { id: 'theme', label: 'Theme' },
  { id: 'account', label: 'Account' },
  { id: 'accounts', label: 'Agent accounts' },
  { id: 'agents', label: 'Agents' },
  { id: 'folders', label: 'Code folders' },
  { id: 'integrations', label: 'MCP and API' },
  { id: 'storage', label: 'Storage' },
  { id: 'shortcuts', label: 'Keyboard shortcuts' },
] as const;
export type SettingsSection = (typeof SETTINGS_SECTIONS)[number]['id'];
