// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ShortcutId } from './commands.js';
import { readStored } from '../../stores/stored-values.js';

/** The module reads the platform and the stored bindings when it is loaded. */
async function loadOn(platform: 'mac' | 'linux', stored?: Record<string, unknown>) {
  // Clearing the registry makes the imports below run the modules again. Otherwise a second call
  // in the same test would keep the constants and the bindings of the first.
  vi.resetModules();
  // Must come before the imports, as IS_MAC is worked out once: "Macintosh" matches /mac/i, "X11;
  // Linux" does not.
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue(platform === 'mac' ? 'Macintosh' : 'X11; Linux');
  // The bindings store reads this key when it is created, so a value written after the imports
  // would go unnoticed.
  if (stored) qvStored['qv.shortcuts.bindings'] = JSON.stringify(stored);
  return {
    ...(await import('./binding.js')),
    ...(await import('./commands.js')),
    ...(await import('./dispatch.js')),
    ...(await import('./user-bindings.js')),
  };
}

/**
 * Gives null when the key is absent, which tells "nothing stored" from an empty object.
 */
const storedBindings = () => JSON.parse(readStored('qv.shortcuts.bindings') ?? 'null') as unknown;

beforeEach(() => {
  globalThis.qvStored = {};
  document.body.innerHTML =
    '<ul><li id="row" tabindex="0"></li></ul><input><div class="xterm"><p id="term"></p></div><div role="menu"><p id="menu"></p></div>' +
    '<div id="saved" role="textbox" contenteditable="false"></div>' +
    '<div data-radix-popper-content-wrapper><div id="popover" role="dialog"></div></div>';
});
// Gives back the real user agent that `loadOn` replaced.
afterEach(() => vi.restoreAllMocks());

// A canonical form of null goes with an empty text. The plus sign is both separator and key:
// "Mod++" is Mod with plus, while a lone "+" is refused.
test.each([
  // typed, stored, on Linux, on macOS
  ['ctrl + h', 'Mod+H', 'Ctrl+H', 'Cmd+H'],
  ['Shift+cmd+ArrowUp', 'Mod+Shift+Up', 'Ctrl+Shift+Up', 'Cmd+Shift+Up'],
  ['option+mod+w', 'Mod+Alt+W', 'Ctrl+Alt+W', 'Cmd+Option+W'],
  ['esc', 'Escape', 'Esc', 'Esc'],
  ['Mod++', 'Mod++', 'Ctrl++', 'Cmd++'],
  ['Mod+ß', 'Mod+ß', 'Ctrl+ß', 'Cmd+ß'],
  ['F12', 'F12', 'F12', 'F12'],
  ['+', null, '', ''],
  ['F13', null, '', ''],
  ['Hyper+H', null, '', ''],
  ['Mod+Shift', null, '', ''],
  ['  ', null, '', ''],
])('binding %j', async (text, canonical, onLinux, onMac) => {
  // `linux` keeps its own module instances, so the later load for macOS does not change what it
  // returns.
  const linux = await loadOn('linux');
  expect([linux.canonicalBinding(text), linux.bindingText(text)]).toEqual([canonical, onLinux]);
  expect((await loadOn('mac')).bindingText(text)).toBe(onMac);
});

// A press with a modifier alone gives null, as does the Windows key on Linux. For a letter outside
// the Latin alphabet the key code decides: 75 turns "л" into K. A typed sign such as "/" is kept,
// even from the key with code 55, which is 7.
test.each([
  ['linux', { key: 'F', code: 'KeyF', ctrlKey: true, shiftKey: true }, 'Mod+Shift+F'],
  ['linux', { key: 'f', code: 'KeyF', metaKey: true }, null],
  ['linux', { key: 'Control', code: 'ControlLeft', ctrlKey: true }, null],
  ['linux', { key: 'л', keyCode: 75, ctrlKey: true }, 'Mod+K'],
  ['linux', { key: 'ш', keyCode: 73 }, 'I'],
  ['linux', { key: '?', keyCode: 191, ctrlKey: true, shiftKey: true }, 'Mod+Shift+?'],
  ['linux', { key: '/', keyCode: 55, shiftKey: true }, 'Shift+/'],
  ['mac', { key: 'f', code: 'KeyF', metaKey: true }, 'Mod+F'],
  ['mac', { key: '∑', keyCode: 87, metaKey: true, altKey: true }, 'Mod+Alt+W'],
] as const)('on %s the key press %j', async (platform, press, text) => {
  const { bindingFromEvent } = await loadOn(platform);
  expect(bindingFromEvent(new KeyboardEvent('keydown', press))).toBe(text);
});

test('users change keys, and a change back to the default leaves nothing stored', async () => {
  // Only two of these six entries survive loading: the empty text, which means no key, and "ctrl +
  // h". The others are a fixed command, an unknown modifier, a number and an unknown command, so
  // the defaults apply.
  const { bindingOf, defaultBinding, setBinding, resetAllBindings, isCustomBinding } = await loadOn('linux', {
    ...{ 'tabs.close': '', 'nav.home': 'ctrl + h', 'list.next': 'J', 'nav.wiki': 'Hyper+W', 'nav.tasks': 5, gone: 'X' },
  });
  const ids: ShortcutId[] = ['tabs.close', 'nav.home', 'list.next', 'nav.wiki', 'nav.tasks'];
  expect(ids.map(bindingOf)).toEqual([null, 'Mod+H', 'Down', 'W', 'T']);

  // Neither of the first two calls changes anything: `list.next` is fixed and "Hyper+H" cannot be
  // parsed.
  setBinding('list.next', 'J');
  setBinding('nav.home', 'Hyper+H');
  setBinding('tabs.newMenu', 'ctrl+shift+n');
  // A change writes the whole set of valid bindings, so the entries ignored at loading are gone
  // from storage now, and "ctrl + h" is saved as "Mod+H".
  expect(storedBindings()).toEqual({ 'tabs.close': '', 'nav.home': 'Mod+H', 'tabs.newMenu': 'Mod+Shift+N' });
  // Mod+T is this command's default, so its entry is removed instead of stored.
  setBinding('tabs.newMenu', 'Mod+T');
  setBinding('tabs.close', defaultBinding('tabs.close'));
  expect([isCustomBinding('tabs.newMenu'), storedBindings()]).toEqual([false, { 'nav.home': 'Mod+H' }]);
  // With no own bindings left, the key itself is removed, not set to an empty object.
  resetAllBindings();
  expect([bindingOf('nav.home'), qvStored]).toEqual(['H', {}]);
});

test('keys that would cause trouble are refused, and for a key that is taken the other command is named', async () => {
  const { checkBinding, bindingConflicts, setBinding } = await loadOn('linux');
  const modifierMissing = 'Add Ctrl, Cmd or Alt: a plain key would interfere with typing here.';
  const typing = 'That key is used for typing and moving around lists.';
  // The order of the checks decides the message: Shift+Enter fails for `palette.open` because
  // Shift alone still counts as plain, before the typing keys are looked at. Enter gets that far
  // only for `nav.home`, which runs in the idle context. F2 passes as a function key.
  const cases: [ShortcutId, string, string | null][] = [
    ['nav.home', 'Hyper+H', 'That key combination is not supported.'],
    ['nav.home', 'Mod+C', 'Ctrl+C is reserved for the system.'],
    ['palette.open', 'K', modifierMissing],
    ['palette.open', 'Shift+Enter', modifierMissing],
    ['nav.home', 'Enter', typing],
    ['palette.open', 'F2', null],
    ['nav.home', 'Shift+H', null],
  ];
  expect(cases.map(([id, text]) => checkBinding(id, text))).toEqual(cases.map(([, , message]) => message));

  const conflicts = (id: ShortcutId, text: string) => bindingConflicts(id, text).map(command => command.id);
  expect(conflicts('nav.home', 'Mod+Shift+F')).toEqual([]); // one works only in a terminal, the other never does there
  expect(conflicts('palette.open', 'Mod+Shift+F')).toEqual(['terminal.find']);
  // Two commands share Mod+K by default, and both are named, in the order of SHORTCUTS.
  expect(conflicts('tabs.close', 'Mod+K')).toEqual(['palette.open', 'board.search']);
  expect(conflicts('nav.board', 'Shift+T')).toEqual(['nav.tasks']); // a letter also works with Shift
  // Now the Shift is on the stored side: both sides lose it before the comparison, so "Shift+T"
  // and "T" still meet.
  setBinding('nav.tasks', 'Shift+T');
  expect(conflicts('nav.board', 'T')).toEqual(['nav.tasks']);
});

const [ctrlK, cmdK] = [
  { key: 'k', ctrlKey: true },
  { key: 'k', metaKey: true },
];
// Plain keys run only from the row; a field, menu, terminal, read-only text box or popover keeps
// them. Mod+K also works in a field and a popover, but in the terminal only on macOS, as Ctrl+K
// belongs to the programs there. A held key does not repeat the command.
test.each([
  ['linux', '#row', { key: 'h' }, 'nav.home'],
  ['linux', '#row', { key: 'H', shiftKey: true }, 'nav.home'],
  ['linux', '#row', { key: 'h', altKey: true, code: 'KeyH' }, undefined],
  ['linux', 'input', { key: 'h' }, undefined],
  ['linux', '#menu', { key: 'h' }, undefined],
  ['linux', '#term', { key: 'h' }, undefined],
  ['linux', '#saved', { key: 'h' }, undefined],
  ['linux', '#popover', { key: 'h' }, undefined],
  ['linux', '#popover', ctrlK, 'palette.open'],
  ['linux', 'input', ctrlK, 'palette.open'],
  ['linux', '#term', ctrlK, undefined],
  ['linux', '#row', { ...ctrlK, repeat: true }, undefined],
  ['mac', '#term', cmdK, 'palette.open'],
  ['mac', '#row', ctrlK, undefined],
] as const)('on %s, in %s, %j runs %s', async (platform, target, press, expected) => {
  const { dispatchShortcut, onShortcut } = await loadOn(platform);
  let ran: string | undefined;
  // Both commands are registered, so that running the wrong one would show up in `ran`.
  for (const id of ['nav.home', 'palette.open'] as const) onShortcut(id, () => (ran = id));
  // It has to bubble to reach the listener on the window, and be cancelable for `defaultPrevented`
  // to become true.
  const event = new KeyboardEvent('keydown', { ...press, bubbles: true, cancelable: true });
  const taken = vi.fn<(event: KeyboardEvent) => void>(e => void dispatchShortcut(e, false));
  window.addEventListener('keydown', taken, { once: true });
  document.querySelector(target)!.dispatchEvent(event);
  // Without this check, the rows that expect no command would also pass if the event never
  // arrived.
  expect(taken).toHaveBeenCalled();
  expect([ran, event.defaultPrevented]).toEqual([expected, expected !== undefined]);
});

test.each(['dialog', 'alertdialog'])('no command runs behind a %s', async role => {
  const { dispatchShortcut, onShortcut } = await loadOn('linux');
  onShortcut('palette.open', () => {});
  const press = () => dispatchShortcut(new KeyboardEvent('keydown', ctrlK), false);
  // Added directly to the body. The popover from `beforeEach` has the dialog role too, but sits in
  // a popper wrapper and does not block, as the last press shows.
  document.body.insertAdjacentHTML('beforeend', `<div role="${role}"></div>`);
  expect(press()).toBe(false);
  document.body.lastElementChild!.remove();
  expect(press()).toBe(true);
});

test('single keys can be turned off, and the Agent Board keeps the search key for itself', async () => {
  const { dispatchShortcut, onShortcut, setBinding, agentBoardShown } = await loadOn('linux');
  const press = (init: KeyboardEventInit, boardShown = false) => dispatchShortcut(new KeyboardEvent('keydown', init), boardShown);
  const forget = onShortcut('nav.home', () => {});
  onShortcut('palette.open', () => {});
  // With the board shown, only Mod+K is left alone; the H key still runs its command.
  expect([press(ctrlK), press(ctrlK, true), press({ key: 'h' }, true)]).toEqual([true, false, true]);
  // Once the palette has moved to Mod+P, it opens over the board as well.
  setBinding('palette.open', 'Mod+P');
  expect([press({ key: 'p', ctrlKey: true }, true), press(ctrlK, true)]).toEqual([true, false]);

  // Takes effect without loading the modules again, because the setting is read at each key press.
  qvStored['qv.shortcuts.singleKey'] = '0';
  expect(press({ key: 'h' })).toBe(false);
  // With modifiers it is no longer a single key, so it works although those are off.
  setBinding('nav.home', 'Mod+Alt+H');
  expect(press({ key: 'h', code: 'KeyH', ctrlKey: true, altKey: true })).toBe(true);

  onShortcut('nav.home', () => {}); // a newer view has registered before the old one is removed
  // May remove only its own handler, not the newer one for the same command.
  forget();
  expect(press({ key: 'h', code: 'KeyH', ctrlKey: true, altKey: true })).toBe(true);

  // Imported here to get the instance that the reloaded modules use; a static import would hold a
  // separate store from before the reset.
  const { useWorkbench } = await import('../../stores/workbench.js');
  useWorkbench.getState().openInSplit(useWorkbench.getState().openTab({ kind: 'agents' }));
  // The active tab is still "home", so `agentBoardShown` has to count a board in the split too.
  expect([useWorkbench.getState().activeTabId, agentBoardShown()]).toEqual(['home', true]);
});
