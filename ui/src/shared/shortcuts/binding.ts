// Key combinations as text ("Mod+Shift+F"), and the key presses that match them.
import { ALT_KEY_LABEL, IS_MAC, MOD_KEY_LABEL } from './platform-keys.js';

export interface ParsedBinding {
  /** Cmd on macOS, Ctrl elsewhere. */
  mod: boolean;
  alt: boolean;
  shift: boolean;
  /** As `normalizeKey` spells it. */
  key: string;
}

/** The fields that are read of an event, which may be the browser's or React's. */
export type KeyPress = Pick<KeyboardEvent, 'key' | 'keyCode' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>;

/** The keys that type text or move the cursor. */
export const TYPING_KEYS: readonly string[] = [
  'enter',
  'escape',
  'tab',
  'space',
  'backspace',
  'delete',
  'up',
  'down',
  'left',
  'right',
  'home',
  'end',
  'pageup',
  'pagedown',
];
const FUNCTION_KEY = /^f([1-9]|1[0-2])$/;

const KEY_ALIASES: ReadonlyMap<string, string> = new Map([
  [' ', 'space'],
  ['esc', 'escape'],
  ['arrowup', 'up'],
  ['arrowdown', 'down'],
  ['arrowleft', 'left'],
  ['arrowright', 'right'],
  ['del', 'delete'],
  ['return', 'enter'],
]);

const MODIFIERS: ReadonlyMap<string, 'mod' | 'alt' | 'shift'> = new Map([
  ...['mod', 'cmd', 'command', 'ctrl', 'control', 'meta'].map(word => [word, 'mod'] as const),
  ...['alt', 'option'].map(word => [word, 'alt'] as const),
  ['shift', 'shift'],
]);

export function normalizeKey(name: string): string {
  const key = (name.length === 1 ? name : name.trim()).toLowerCase();
  return KEY_ALIASES.get(key) ?? key;
}

export const isFunctionKey = (key: string): boolean => FUNCTION_KEY.test(key);
/** Modifiers such as Shift and Control have longer names that are not listed: alone they are no binding. */
export const isSupportedKey = (key: string): boolean => key.length === 1 || TYPING_KEYS.includes(key) || isFunctionKey(key);

/** Pressed alone, or with Shift, such a key types text or moves the cursor. */
export const isPlain = ({ mod, alt }: ParsedBinding): boolean => !mod && !alt;

/** The last part is the key, which may itself be a plus sign. */
function partsOf(text: string): string[] {
  const plusIsKey = text.length > 1 && text.endsWith('+');
  const parts = (plusIsKey ? text.slice(0, -1) : text).split('+').filter(Boolean);
  return plusIsKey ? [...parts, '+'] : parts;
}

export function parseBinding(text: string): ParsedBinding | null {
  const parts = partsOf(text.trim());
  const key = normalizeKey(parts.pop() ?? '');
  const modifiers = parts.map(word => MODIFIERS.get(word.trim().toLowerCase()));
  if (!isSupportedKey(key) || modifiers.includes(undefined)) return null;
  return { mod: modifiers.includes('mod'), alt: modifiers.includes('alt'), shift: modifiers.includes('shift'), key };
}

/** The capitals of "ß" and the dotless "ı" do not turn back into the same letter. */
function capital(letter: string): string {
  const upper = letter.toUpperCase();
  return upper.toLowerCase() === letter ? upper : letter;
}

const named = ({ mod, alt, shift, key }: ParsedBinding, modLabel: string, altLabel: string): string[] => [
  ...(mod ? [modLabel] : []),
  ...(alt ? [altLabel] : []),
  ...(shift ? ['Shift'] : []),
  capital(key.charAt(0)) + key.slice(1),
];

/** The spelling in which bindings are stored and compared. */
export const formatBinding = (binding: ParsedBinding): string => named(binding, 'Mod', 'Alt').join('+');

export function canonicalBinding(text: string): string | null {
  const parsed = parseBinding(text);
  return parsed && formatBinding(parsed);
}

/** The labels of the keys. Empty for an invalid text. */
export function bindingKeys(text: string | null | undefined): string[] {
  const parsed = text ? parseBinding(text) : null;
  if (!parsed) return [];
  return named(parsed, MOD_KEY_LABEL, ALT_KEY_LABEL).map(key => (key === 'Escape' ? 'Esc' : key));
}
export const bindingText = (text: string | null | undefined): string => bindingKeys(text).join('+');

/**
 * Letters and digits are recognised by their key, as in the browser's own shortcuts: Ctrl+K also where that key writes a Cyrillic
 * letter, and Option+W on macOS, where it writes a sign. All other keys are recognised by their character.
 */
export function eventKey({ key, keyCode, ctrlKey, altKey }: KeyPress): string {
  const named = String.fromCharCode(keyCode);
  const writesOther = ctrlKey || altKey || /^[^ -~]$/u.test(key);
  return writesOther && /^[0-9A-Z]$/.test(named) ? named.toLowerCase() : normalizeKey(key);
}

const modHeld = (event: KeyPress) => (IS_MAC ? event.metaKey : event.ctrlKey);
/** Control on macOS, the system's own key elsewhere. */
const foreignHeld = (event: KeyPress) => (IS_MAC ? event.ctrlKey : event.metaKey);

export function bindingFromEvent(event: KeyPress): string | null {
  const key = eventKey(event);
  if (foreignHeld(event) || !isSupportedKey(key)) return null;
  return formatBinding({ mod: modHeld(event), alt: event.altKey, shift: event.shiftKey, key });
}

export function eventMatches(binding: ParsedBinding, event: KeyPress): boolean {
  if (foreignHeld(event) || modHeld(event) !== binding.mod || event.altKey !== binding.alt) return false;
  if (eventKey(event) !== binding.key) return false;
  // Single letters must also work with Caps Lock on.
  const anyShift = isPlain(binding) && !binding.shift && /^[a-z]$/.test(binding.key);
  return anyShift || event.shiftKey === binding.shift;
}
