// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { contrastRatio, cssDeclarations, normalizeHex } from './theme-colors.js';
import { parseThemeFile } from './theme-file.js';
import { readStored } from './stored-values.js';

const styles = () => document.getElementById('qv-custom-theme')?.textContent ?? null;

/**
 * Imports a new copy of theme.ts each time, since it keeps the theme, the workspace's accent and
 * the listeners in variables of the module. The stored values have to be there before
 * `loadStoredTheme` reads them.
 */
async function load(stored: Record<string, string> = {}) {
  globalThis.qvStored = {};
  for (const [key, value] of Object.entries(stored)) qvStored[key] = value;
  vi.resetModules();
  const theme = await import('./theme.js');
  theme.loadStoredTheme();
  return theme;
}
// The document is shared by the tests, and a reset of the modules does not remove the style
// element.
beforeEach(() => document.getElementById('qv-custom-theme')?.remove());

test('colours', () => {
  // The last value would close the CSS rule if it got into a style. Three digits are doubled one
  // by one, so #abc becomes #aabbcc.
  expect([' #ABC ', '#F47722', '#abcd', 'abc', 7, '#fff;}'].map(normalizeHex)).toEqual([
    '#aabbcc',
    '#f47722',
    null,
    null,
    null,
    null,
  ]);
  expect(contrastRatio('#fff', '#000')).toBe(21);
  expect(contrastRatio('#123456', '#123456')).toBe(1);
  // A value that is no colour gets the highest contrast, so it never counts as hard to read.
  expect(contrastRatio('red', '#000')).toBe(21);
});

test('text on the accent is white or black, whichever can be read', () => {
  // White on this orange has a contrast of about 2.8, black about 7.5. On the blue below, white
  // wins with about 5.2 against 4.1.
  expect(cssDeclarations({ accent: '#f47722' })).toContain('--primary-foreground: #000000;');
  expect(cssDeclarations({ accent: '#2563eb' })).toContain('--primary-foreground: #ffffff;');
  // Without an accent there are no variables for the text on it, and a value that is no hex colour
  // is left out.
  expect(cssDeclarations({ border: '#fff', muted: 'url(x)' })).toBe(
    '--border: #ffffff; --input: #ffffff; --sidebar-border: #ffffff;',
  );
});

// The first row of an object has two faults, which fixes the order of the checks: keys before
// version. A radius of null is refused, although a missing one is fine.
test.each([
  [[], 'The file is not a theme.'],
  [{ version: '1', name: 'x' }, 'Unknown theme key "name".'],
  [{ version: '1' }, 'Unsupported theme version.'],
  [{ version: 1, light: [] }, '"light" must be an object of colours.'],
  [{ version: 1, dark: { link: '#fff' } }, 'Unknown colour "dark.link".'],
  [{ version: 1, dark: { accent: '#ffff' } }, '"dark.accent" must be a hex colour like #f47722.'],
  [{ version: 1, radius: 1.26 }, 'Radius must be a number from 0 to 1.25.'],
  [{ version: 1, radius: null }, 'Radius must be a number from 0 to 1.25.'],
])('theme file %j is refused', (value, error) => expect(parseThemeFile(value)).toEqual({ error }));

test('a theme file is read in its normal form', () => {
  // A palette of null becomes an empty one, and the highest radius is still allowed.
  expect(parseThemeFile({ version: 1, light: null, dark: { border: ' #ABC ' }, radius: 1.25 })).toEqual({
    theme: { version: 1, light: {}, dark: { border: '#aabbcc' }, radius: 1.25 },
  });
});

test('only colours that would make the text invisible are left out', async () => {
  const light = { accent: '#16a34a', foreground: '#222222' };
  // The contrast of these two is about 1.14, below the minimum of 1.5, so both are dropped while
  // the accent stays. In the light theme, #222222 is measured against the default white and stays.
  const dark = { accent: '#16a34a', background: '#ffffff', foreground: '#f0f0f0' };
  const { getCustomTheme } = await load({ 'qv.theme.custom': JSON.stringify({ version: 1, light, dark, radius: 0.5 }) });
  expect(getCustomTheme()).toEqual({ version: 1, light, dark: { accent: '#16a34a' }, radius: 0.5 });
});

test('a theme sets only what it contains, and the empty one nothing', async () => {
  const { setCustomTheme, resetTheme } = await load();
  expect(styles()).toBeNull();
  setCustomTheme({ version: 1, light: {}, dark: {}, radius: 0.5 });
  expect(styles()).toBe(':root { --radius: 0.5rem; }');
  // This theme has no radius, so the rule of the previous one has to disappear: the style is
  // written anew as a whole, not merged.
  setCustomTheme({ version: 1, light: {}, dark: { border: '#111111' } });
  expect(styles()).toBe(':root.dark { --border: #111111; --input: #111111; --sidebar-border: #111111; }');
  resetTheme();
  expect(styles()).toBeNull();
});

test('whatever the mode is, a dark background gets the colours for dark backgrounds', async () => {
  const { setCustomTheme, resetTheme } = await load();
  const isDarkPaper = () => document.documentElement.classList.contains('dark-paper');
  // The page is in light mode here. The class follows the chosen background, on which white is
  // easier to read than black.
  setCustomTheme({ version: 1, light: { background: '#1e1e2e', foreground: '#eeeeee' }, dark: {} });
  expect(isDarkPaper()).toBe(true);
  resetTheme();
  expect(isDarkPaper()).toBe(false);
});

test('the accent of the workspace is used where none is chosen, on a dark background only if it is visible', async () => {
  const theme = await load({
    'qv.theme.workspace-accent': '#1E3A8A',
    'qv.theme.custom': '{"version":1,"light":{"border":"#eee"},"dark":{}}',
  });
  const accents = () => (['light', 'dark'] as const).map(palette => theme.themeColorsFor(theme.getCustomTheme(), palette).accent);
  // On the default dark background #0a0a0a this blue has a contrast of only about 1.9, and 3 is
  // needed. The orange set below reaches about 7.1, so it is used in both palettes.
  expect(accents()).toEqual(['#1e3a8a', undefined]);
  expect(theme.accentPresets()[0]).toEqual({ name: 'Workspace', color: '#1e3a8a' });
  const told = vi.fn();
  theme.subscribeTheme(told);
  theme.setWorkspaceAccent('#F47722');
  theme.setWorkspaceAccent('#f47722');
  // Both calls give the same colour once it is in lower case, so the second one returns before it
  // tells anyone.
  expect(told).toHaveBeenCalledTimes(1);
  expect(accents()).toEqual(['#f47722', '#f47722']);
  // A workspace accent equal to the brand's is not listed a second time.
  expect(theme.accentPresets()[0]!.name).toBe('Quorvel');
  theme.setCustomTheme({ version: 1, light: { accent: '#000000' }, dark: {} });
  // An accent that the user has chosen wins, but only in its own palette.
  expect(accents()).toEqual(['#000000', '#f47722']);
  // Not a hex colour, so it clears the accent and its stored value.
  theme.setWorkspaceAccent('orange');
  expect(readStored('qv.theme.workspace-accent')).toBeNull();
});
