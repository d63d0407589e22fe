// The keyboard shortcuts that depend on the platform. In bindings, "Mod" is Cmd on macOS and Ctrl elsewhere.

export const IS_MAC = /mac/i.test(globalThis.navigator?.userAgent ?? '');
export const MOD_KEY_LABEL = IS_MAC ? 'Cmd' : 'Ctrl';
export const ALT_KEY_LABEL = IS_MAC ? 'Option' : 'Alt';

// The programs in a terminal need Ctrl with a letter.
export const TERMINAL_FIND_BINDING = IS_MAC ? 'Mod+F' : 'Mod+Shift+F';
export const SPLIT_RIGHT_BINDING = IS_MAC ? 'Mod+D' : 'Mod+Shift+D';
export const SPLIT_DOWN_BINDING = IS_MAC ? 'Mod+Shift+D' : 'Mod+Shift+E';

/** "0" turns the single keys off. */
export const SINGLE_KEY_SHORTCUTS_KEY = 'qv.shortcuts.singleKey';
/** The user's own bindings by command. */
export const BINDINGS_KEY = 'qv.shortcuts.bindings';
export const UNBOUND_BINDING = '';

export const SHORTCUT_GROUPS = [
  { id: 'general', title: 'General' },
  {
    id: 'goto',
    title: 'Go to',
    description:
      'Single keys by default. They do nothing while you type in a field, an editor or a terminal, or while a menu is open.',
  },
  { id: 'terminal', title: 'Terminal' },
  { id: 'lists', title: 'Lists and boards' },
  { id: 'editing', title: 'Editing' },
  { id: 'chat', title: 'Home chat' },
] as const satisfies readonly { id: string; title: string; description?: string }[];
export type ShortcutGroup = (typeof SHORTCUT_GROUPS)[number]['id'];
