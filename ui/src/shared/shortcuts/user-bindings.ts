// Which keys run which command: the defaults and the user's changes.
import { create } from 'zustand';
import { recordOf } from '#contract/values.js';
import { readStored, readStoredJson, writeStored, writeStoredJson } from '../../stores/stored-values.js';
import { BINDINGS_KEY, SINGLE_KEY_SHORTCUTS_KEY, UNBOUND_BINDING } from './platform-keys.js';
import { TYPING_KEYS, bindingText, canonicalBinding, isFunctionKey, isPlain, parseBinding } from './binding.js';
import { SHORTCUTS, commandById, type ShortcutCommand, type ShortcutContext, type ShortcutId } from './commands.js';

/** The binding of each command; null for one without a key. */
export type Bindings = Readonly<Record<ShortcutId, string | null>>;
type OwnBindings = Readonly<Partial<Bindings>>;

/** Copy, paste and the like cannot be changed, because people rely on them everywhere. */
export const RESERVED_BINDINGS: readonly string[] = [
  'Mod+C',
  'Mod+V',
  'Mod+X',
  'Mod+A',
  'Mod+Z',
  'Mod+Y',
  'Mod+Shift+Z',
  'Mod+Q',
  'Mod+R',
];

const defaultOf = (command: ShortcutCommand | undefined) => command?.binding ?? null;
export const defaultBinding = (id: ShortcutId): string | null => defaultOf(commandById(id));

const effective = (own: OwnBindings): Bindings =>
  Object.fromEntries(
    SHORTCUTS.map(command => {
      const chosen = own[command.id];
      return [command.id, chosen === undefined ? defaultOf(command) : chosen];
    }),
  ) as Bindings;

/** The stored bindings may come from any version, and users may have edited them, so only valid entries are used. */
function stored(): OwnBindings {
  const entries = Object.entries(recordOf(readStoredJson(BINDINGS_KEY))).flatMap(([id, text]) => {
    const command = commandById(id);
    if (!command || command.fixed || typeof text !== 'string') return [];
    const binding = text === UNBOUND_BINDING ? null : canonicalBinding(text);
    return binding === null && text !== UNBOUND_BINDING ? [] : [[id, binding] as const];
  });
  return Object.fromEntries(entries);
}

const useStore = create<{ own: OwnBindings; bindings: Bindings }>()(() => {
  const own = stored();
  return { own, bindings: effective(own) };
});

function change(own: OwnBindings): void {
  const texts = Object.fromEntries(Object.entries(own).map(([id, binding]) => [id, binding ?? UNBOUND_BINDING]));
  if (Object.keys(own).length === 0) writeStored(BINDINGS_KEY, null);
  else writeStoredJson(BINDINGS_KEY, texts);
  useStore.setState({ own, bindings: effective(own) });
}

export const useBindings = (): Bindings => useStore(state => state.bindings);
export const bindingOf = (id: ShortcutId): string | null => useStore.getState().bindings[id];
export const isCustomBinding = (id: ShortcutId): boolean => id in useStore.getState().own;
export const hasCustomBindings = (): boolean => Object.keys(useStore.getState().own).length > 0;

/** Null leaves the command without a key. An invalid binding changes nothing; `checkBinding` returns the reason. */
export function setBinding(id: ShortcutId, text: string | null): void {
  const command = commandById(id);
  const binding = text === null ? null : canonicalBinding(text);
  if (!command || command.fixed || (text !== null && binding === null)) return;
  const { [id]: _, ...others } = useStore.getState().own;
  change(binding === defaultOf(command) ? others : { ...others, [id]: binding });
}

export function resetAllBindings(): void {
  if (hasCustomBindings()) change({});
}

/** Read at each key press, as the settings may have changed it. */
export const singleKeyShortcutsOn = (): boolean => readStored(SINGLE_KEY_SHORTCUTS_KEY) !== '0';
export const setSingleKeyShortcuts = (on: boolean): void => writeStored(SINGLE_KEY_SHORTCUTS_KEY, on ? '1' : '0');

const EXCLUSIVE_CONTEXTS: readonly (readonly ShortcutContext[])[] = [
  ['idle', 'terminal'],
  ['agentBoard', 'outsideAgentBoard'],
];
export const contextsOverlap = (a: ShortcutContext, b: ShortcutContext): boolean =>
  a === b || !EXCLUSIVE_CONTEXTS.some(pair => pair.includes(a) && pair.includes(b));

/** A letter also runs its command with Shift, so that Caps Lock does not turn it off. */
const withoutShift = (binding: string) => binding.replace(/^Shift\+(?=[A-Z]$)/, '');

/** The other commands that have the same keys in the same place. */
export function bindingConflicts(id: ShortcutId, text: string): ShortcutCommand[] {
  const command = commandById(id);
  const binding = canonicalBinding(text);
  if (!command || !binding) return [];
  const hasKeys = ({ id: other }: ShortcutCommand) => withoutShift(bindingOf(other) ?? '') === withoutShift(binding);
  return SHORTCUTS.filter(other => other !== command && hasKeys(other) && contextsOverlap(command.when, other.when));
}

/** Why these keys cannot run the command, in one sentence; null when they can. */
export function checkBinding(id: ShortcutId, text: string): string | null {
  const command = commandById(id);
  const parsed = parseBinding(text);
  const binding = canonicalBinding(text);
  if (!command || !parsed || !binding) return 'That key combination is not supported.';
  if (RESERVED_BINDINGS.includes(binding)) return `${bindingText(binding)} is reserved for the system.`;
  if (!isPlain(parsed)) return null;
  if (command.when !== 'idle' && !isFunctionKey(parsed.key))
    return 'Add Ctrl, Cmd or Alt: a plain key would interfere with typing here.';
  return TYPING_KEYS.includes(parsed.key) ? 'That key is used for typing and moving around lists.' : null;
}
