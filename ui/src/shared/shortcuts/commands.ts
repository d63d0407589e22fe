// All keyboard commands. A key press runs the first one that matches.
import { TAB_KINDS, type ScreenKind } from '../../stores/tabs.js';
import {
  MOD_KEY_LABEL,
  SPLIT_DOWN_BINDING,
  SPLIT_RIGHT_BINDING,
  TERMINAL_FIND_BINDING,
  type ShortcutGroup,
} from './platform-keys.js';

/** Where a command works; `idle` is where a plain key would not type anything. */
export type ShortcutContext = 'always' | 'idle' | 'terminal' | 'outsideAgentBoard' | 'agentBoard';

/**
 * The shape that `rows` is checked against. Optional fields may be missing from an entry, so
 * readers have to allow for undefined.
 */
interface Row {
  /**
   * Also the key under which `onShortcut` keeps the handler, so it must be unique: two rows with
   * one id would share a handler.
   */
  id: string;
  label: string;
  group: ShortcutGroup;
  /**
   * Tested only after the keys match. A refusal here does not end the search: the dispatcher goes
   * on to later rows with the same keys.
   */
  when: ShortcutContext;
  /** The default binding. */
  binding?: string;
  /** Shown in place of a binding. */
  keys?: readonly string[];
  /** Users can neither change nor remove it: its screen handles the key itself. */
  fixed?: true;
  /** The setting for single keys can turn it off. */
  singleKeySwitch?: true;
}

/** The views that one key opens. */
const VIEW_KEYS = {
  H: 'home',
  M: 'mywork',
  D: 'todos',
  T: 'tasks',
  B: 'board',
  A: 'agents',
  I: 'threads',
  N: 'inbox',
  U: 'automations',
  G: 'repos',
  W: 'wiki',
  S: 'settings',
} as const satisfies Record<string, ScreenKind>;
/**
 * Narrower than `ScreenKind`, so that the ids built from it are exact, such as `nav.home`, and not
 * any string.
 */
type ViewWithKey = (typeof VIEW_KEYS)[keyof typeof VIEW_KEYS];

/**
 * The entry `H: 'home'` becomes `{ command: 'nav.home', kind: 'home', key: 'H' }`. Without `as
 * const`, `command` would widen to string, and `ShortcutId` with it.
 */
export const GO_TO_VIEWS = Object.entries<ViewWithKey>(VIEW_KEYS).map(
  ([key, kind]) => ({ command: `nav.${kind}`, kind, key }) as const,
);

/**
 * These are bare letters, so `idle` keeps them from firing while the user types. Once rebound to a
 * combination with Mod or Alt, such a command also works in text fields, and the switch for single
 * keys no longer affects it.
 */
const goTo = GO_TO_VIEWS.map(
  ({ command, kind, key }) =>
    ({ id: command, label: TAB_KINDS[kind].title, group: 'goto', when: 'idle', binding: key, singleKeySwitch: true }) as const,
);

/**
 * These groups are spread into the rows. A field written after the spread wins, as `when` does in
 * `palette.open`.
 */
const general = { group: 'general', when: 'always' } as const;
const terminal = { group: 'terminal', when: 'terminal' } as const;
const inLists = { group: 'lists', when: 'idle', fixed: true } as const;
const editing = { group: 'editing', when: 'always', fixed: true } as const;
const chat = { group: 'chat', when: 'always', fixed: true } as const;

/**
 * Order matters where rows share keys: the first one with a handler and a fitting context runs.
 * Mod+K stands here twice: while the Agent Board is shown, the palette's default binding is
 * refused and `board.search` fits; otherwise it is the reverse. `satisfies` checks the fields but
 * keeps each id as a literal type.
 */
const rows = [
  { id: 'tabs.newMenu', label: 'New tab menu (terminals, agents, views)', ...general, binding: 'Mod+T' },
  { id: 'tabs.close', label: 'Close the current tab', ...general, binding: 'Mod+W' },
  {
    id: 'palette.open',
    label: 'Command palette (actions, tabs and tasks)',
    ...general,
    when: 'outsideAgentBoard',
    binding: 'Mod+K',
  },
  { id: 'tabs.middleClick', label: 'Close a tab from the tab strip', ...general, keys: ['Middle click'], fixed: true },
  ...goTo,
  { id: 'terminal.find', label: 'Find in the terminal', ...terminal, binding: TERMINAL_FIND_BINDING },
  { id: 'terminal.findNext', label: 'Next match (in the find bar)', ...terminal, binding: 'Enter', fixed: true },
  { id: 'terminal.findPrevious', label: 'Previous match (in the find bar)', ...terminal, binding: 'Shift+Enter', fixed: true },
  { id: 'terminal.findClose', label: 'Close the find bar', ...terminal, binding: 'Escape', fixed: true },
  { id: 'terminal.splitRight', label: 'Split the terminal to the right', ...terminal, binding: SPLIT_RIGHT_BINDING },
  { id: 'terminal.splitDown', label: 'Split the terminal down', ...terminal, binding: SPLIT_DOWN_BINDING },
  { id: 'terminal.closePane', label: 'Close the focused split pane', ...terminal, binding: 'Mod+Shift+W' },
  { id: 'terminal.closeTab', label: 'Close the terminal tab (from inside the terminal)', ...terminal, binding: 'Mod+Alt+W' },
  { id: 'terminal.focusLeft', label: 'Focus the pane to the left', ...terminal, binding: 'Mod+Alt+Left' },
  { id: 'terminal.focusRight', label: 'Focus the pane to the right', ...terminal, binding: 'Mod+Alt+Right' },
  { id: 'terminal.focusUp', label: 'Focus the pane above', ...terminal, binding: 'Mod+Alt+Up' },
  { id: 'terminal.focusDown', label: 'Focus the pane below', ...terminal, binding: 'Mod+Alt+Down' },
  { id: 'board.search', label: 'Search the workspace board', ...inLists, when: 'agentBoard', binding: 'Mod+K' },
  { id: 'list.previous', label: 'Previous task in the task list', ...inLists, binding: 'Up' },
  { id: 'list.next', label: 'Next task in the task list', ...inLists, binding: 'Down' },
  { id: 'list.openTask', label: 'Open the selected task', ...inLists, binding: 'Enter' },
  { id: 'list.openCard', label: 'Open the focused board card or chat thread', ...inLists, binding: 'Enter' },
  { id: 'edit.save', label: 'Save a field', ...editing, binding: 'Enter' },
  { id: 'edit.cancel', label: 'Cancel editing', ...editing, binding: 'Escape' },
  { id: 'edit.saveDescription', label: 'Save the description', ...editing, binding: 'Mod+Enter' },
  { id: 'chat.send', label: 'Send', ...chat, binding: 'Enter' },
  { id: 'chat.newLine', label: 'New line', ...chat, binding: 'Shift+Enter' },
  { id: 'chat.pickModel', label: 'Pick a model from the model menu', ...chat, keys: [MOD_KEY_LABEL, '1-9'] },
  { id: 'chat.voice', label: 'Start or stop voice dictation', group: 'chat', when: 'outsideAgentBoard', binding: 'Mod+Shift+M' },
] as const satisfies readonly Row[];

/**
 * Follows from the table, so a mistyped id given to `onShortcut` or `runShortcut` does not
 * compile.
 */
export type ShortcutId = (typeof rows)[number]['id'];
export type ShortcutCommand = Row & { id: ShortcutId };
/**
 * The same array under a wider type, through which optional fields such as `singleKeySwitch` can
 * be read from every row.
 */
export const SHORTCUTS: readonly ShortcutCommand[] = rows;

/**
 * If an id stood twice, the later row would win here, whereas the dispatcher's search meets the
 * earlier one first.
 */
const byId: ReadonlyMap<string, ShortcutCommand> = new Map(SHORTCUTS.map(command => [command.id, command]));
/**
 * Accepts any string, and gives undefined for an id that is not in the table.
 */
export const commandById = (id: string): ShortcutCommand | undefined => byId.get(id);
