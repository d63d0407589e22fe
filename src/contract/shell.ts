import { push, request, text } from './channel.js';

export interface WorkbenchInfo {
  /** "linux", "darwin" or "win32". */
  platform: string;
  version: string;
  serverOrigin: string;
  liveOrigin: string;
}

export const THEME_SOURCES = ['system', 'light', 'dark'] as const;
export type ThemeSource = (typeof THEME_SOURCES)[number];

export const shell = {
  info: request('wb:info').as<() => WorkbenchInfo>(),
  openExternal: request('wb:open-external', text).as<(url: string) => void>(),
  signOut: request('wb:sign-out').as<() => void>(),
  /** Reloads the page, unless the user wants running work to go on. */
  reload: request('wb:reload').as<() => void>(),
  setTheme: request('wb:set-theme', text).as<(theme: string) => { dark: boolean }>(),
  onThemeChanged: push('wb:theme-changed').of<{ dark: boolean }>(),
};
