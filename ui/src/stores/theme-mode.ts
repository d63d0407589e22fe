// Light, dark, or as the computer has it.
import { useCallback, useEffect, useState, useSyncExternalStore } from 'react';
import { THEME_SOURCES, type ThemeSource } from '#contract/shell.js';
import { readStored, writeStored } from './local-storage.js';
import { matchWindowButtons } from './window-buttons.js';

const MODE_KEY = 'qv.theme';

function storedMode(): ThemeSource {
  const stored = readStored(MODE_KEY);
  return THEME_SOURCES.find(mode => mode === stored) ?? 'system';
}

function applyDark(dark: boolean): void {
  document.documentElement.classList.toggle('dark', dark);
  document.documentElement.style.colorScheme = dark ? 'dark' : 'light';
  matchWindowButtons();
}

/** Before the first render. */
export function applyStoredThemeMode(): void {
  const mode = storedMode();
  applyDark(mode === 'dark' || (mode === 'system' && matchMedia('(prefers-color-scheme: dark)').matches));
}

/**
 * Each component that uses it has the mode as it was when it mounted, or as it set it. The root uses it too, so that
 * the page follows the computer while no theme control is in sight.
 */
export function useThemeMode() {
  const [chosen, choose] = useState(() => ({ theme: storedMode() }));
  useEffect(() => {
    let late = false;
    window.qv.setTheme(chosen.theme).then(
      ({ dark }) => late || applyDark(dark),
      () => {}, // the page keeps the mode it was painted in
    );
    const stop = window.qv.onThemeChanged(({ dark }) => storedMode() === 'system' && applyDark(dark));
    return () => {
      late = true;
      stop();
    };
  }, [chosen]); // again for the same mode too: another component may have set another one meanwhile
  const setTheme = useCallback((mode: ThemeSource) => {
    writeStored(MODE_KEY, mode);
    choose({ theme: mode });
  }, []);
  return { theme: chosen.theme, setTheme };
}

function onRootClassChange(changed: () => void): () => void {
  const observer = new MutationObserver(changed);
  observer.observe(document.documentElement, { attributeFilter: ['class'] });
  return () => observer.disconnect();
}

/** Whether the dark palette is in effect, whatever the mode that chose it. */
export const useIsDark = (): boolean =>
  useSyncExternalStore(onRootClassChange, () => document.documentElement.classList.contains('dark'));
