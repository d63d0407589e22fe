// The theme's mode: light, dark, or that of the computer.
import { useEffect, useSyncExternalStore } from 'react';
import { create } from 'zustand';
import { THEME_SOURCES, type ThemeSource } from '#contract/shell.js';
import { readStored, writeStored } from './stored-values.js';
import { matchBackground } from './theme.js';

const MODE_KEY = 'qv.theme';

function storedMode(): ThemeSource {
  const stored = readStored(MODE_KEY);
  return THEME_SOURCES.find(mode => mode === stored) ?? 'system';
}

function applyDark(dark: boolean): void {
  document.documentElement.classList.toggle('dark', dark);
  matchBackground();
}

/** Call this before the first render. */
export function applyStoredThemeMode(): void {
  const mode = storedMode();
  applyDark(mode === 'dark' || (mode === 'system' && matchMedia('(prefers-color-scheme: dark)').matches));
}

/** Shared by the whole page, since the palette and the account menu can change it while Settings shows it. */
const useMode = create(() => ({ theme: storedMode() }));

function setTheme(theme: ThemeSource): void {
  writeStored(MODE_KEY, theme);
  useMode.setState({ theme });
}

/** Also used at the root of the page, so that the page follows the computer while no theme control is in sight. */
export function useThemeMode() {
  const { theme } = useMode();
  useEffect(() => {
    let late = false;
    window.qv.setTheme(theme).then(
      ({ dark }) => late || applyDark(dark),
      () => {}, // the page keeps its mode
    );
    const stop = window.qv.onThemeChanged(({ dark }) => theme === 'system' && applyDark(dark));
    return () => {
      late = true;
      stop();
    };
  }, [theme]);
  return { theme, setTheme };
}

function onRootClassChange(changed: () => void): () => void {
  const observer = new MutationObserver(changed);
  observer.observe(document.documentElement, { attributeFilter: ['class'] });
  return () => observer.disconnect();
}

/** Whether the dark palette is used, by the user's choice or the computer's. */
export const useIsDark = (): boolean =>
  useSyncExternalStore(onRootClassChange, () => document.documentElement.classList.contains('dark'));

/** Whether the background is dark. The user may have chosen that for the light mode, too. */
export const hasDarkBackground = (): boolean => document.documentElement.classList.contains('dark-paper');
export const useHasDarkBackground = (): boolean => useSyncExternalStore(onRootClassChange, hasDarkBackground);
