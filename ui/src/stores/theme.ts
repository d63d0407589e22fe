// The user's own colours, and the accent colour of their workspace.
import { useSyncExternalStore } from 'react';
import { readStored, readStoredJson, writeStored, writeStoredJson } from './stored-values.js';
import {
  ACCENT_PRESETS,
  BRAND_ACCENT,
  EMPTY_THEME,
  THEME_DEFAULTS,
  THEME_RADIUS_MAX,
  cssDeclarations,
  normalizeHex,
  textOn,
  themeWithAccent,
  type CustomTheme,
  type Palette,
  type ThemeColors,
} from './theme-colors.js';
import { parseThemeFile } from './theme-file.js';
import { matchWindowButtons } from './window-buttons.js';

const THEME_KEY = 'qv.theme.custom';
const WORKSPACE_ACCENT_KEY = 'qv.theme.workspace-accent';
const STYLE_ID = 'qv-custom-theme';

let theme = EMPTY_THEME;
let workspaceAccent: string | null = null;
const listeners = new Set<() => void>();

export const getCustomTheme = (): CustomTheme => theme;
export const getWorkspaceAccent = (): string | null => workspaceAccent;
export const withWorkspaceAccent = (of: CustomTheme): CustomTheme => themeWithAccent(of, workspaceAccent);
export const themeColorsFor = (of: CustomTheme, palette: Palette): ThemeColors => withWorkspaceAccent(of)[palette];

export function subscribeTheme(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}
export const useCustomTheme = (): CustomTheme => useSyncExternalStore(subscribeTheme, getCustomTheme);
export const useWorkspaceAccent = (): string | null => useSyncExternalStore(subscribeTheme, getWorkspaceAccent);

function tellListeners(): void {
  for (const listener of listeners) {
    try {
      listener();
    } catch (e) {
      console.error('A theme listener failed:', e);
    }
  }
}

function writeStyle(rules: string[]): void {
  const present = document.getElementById(STYLE_ID);
  if (rules.length === 0) return present?.remove();
  const style = present ?? document.head.appendChild(Object.assign(document.createElement('style'), { id: STYLE_ID }));
  style.textContent = rules.join('\n');
}

/** Badges, links and all other colours that cannot be chosen depend on the background, which may be dark in the light mode, too. */
export function matchBackground(of = theme): void {
  const { classList } = document.documentElement;
  const palette = classList.contains('dark') ? 'dark' : 'light';
  const background = normalizeHex(of[palette].background) ?? THEME_DEFAULTS[palette].background;
  classList.toggle('dark-paper', textOn(background) === '#ffffff');
  matchWindowButtons();
}

/** Applies the theme to the page, in place of the defaults in theme.css. */
export function applyCustomTheme(of: CustomTheme): void {
  const { light, dark } = withWorkspaceAccent(of);
  const radius = Number.isFinite(of.radius) ? Math.min(Math.max(of.radius!, 0), THEME_RADIUS_MAX) : null;
  const rules = [
    [':root', radius === null ? '' : `--radius: ${radius}rem;`],
    [':root:not(.dark)', cssDeclarations(light)],
    [':root.dark', cssDeclarations(dark)],
  ].flatMap(([selector, declarations]) => (declarations ? `${selector} { ${declarations} }` : []));
  writeStyle(rules);
  matchBackground(of);
}

export function setCustomTheme(next: CustomTheme): void {
  theme = next;
  applyCustomTheme(theme);
  writeStoredJson(THEME_KEY, theme);
  tellListeners();
}
export const resetTheme = (): void => setCustomTheme(EMPTY_THEME);

/** The accent comes from the profile of the signed-in user. A value that is not a colour is ignored. */
export function setWorkspaceAccent(color: unknown): void {
  const next = normalizeHex(color);
  if (next === workspaceAccent) return;
  workspaceAccent = next;
  writeStored(WORKSPACE_ACCENT_KEY, next);
  applyCustomTheme(theme);
  tellListeners();
}

/** Call this before the first render, or the page will flash in the default colours. */
export function loadStoredTheme(): void {
  const stored = parseThemeFile(readStoredJson(THEME_KEY));
  theme = 'theme' in stored ? stored.theme : EMPTY_THEME;
  workspaceAccent = normalizeHex(readStored(WORKSPACE_ACCENT_KEY));
  applyCustomTheme(theme);
}

export const accentPresets = (): readonly { name: string; color: string }[] =>
  workspaceAccent && workspaceAccent !== BRAND_ACCENT
    ? [{ name: 'Workspace', color: workspaceAccent }, ...ACCENT_PRESETS]
    : ACCENT_PRESETS;

/** Terminals are dark in both modes. */
export function terminalThemeColors<Colors extends object>(base: Colors): Colors & { background?: string; cursor?: string } {
  const dark = themeColorsFor(theme, 'dark');
  const [background, cursor] = [normalizeHex(dark.background), normalizeHex(dark.accent)];
  return { ...base, ...(background && { background }), ...(cursor && { cursor }) };
}
