// The theme of the last run. A window needs it when it opens, long before its page could name it.
import { readFileSync } from 'node:fs';
import { writeWhole } from '../../system/write-file.js';
import type { System } from '../platform.js';

export type Theme = Parameters<System['setTheme']>[0];

export interface LastTheme {
  theme: Theme;
  /** The desktop's theme when the app last followed it. A browser that was started dark cannot tell. */
  desktop: 'light' | 'dark';
}

export function readLastTheme(file: string): LastTheme {
  try {
    const { theme, desktop } = JSON.parse(readFileSync(file, 'utf8')) as Record<string, unknown>;
    return { theme: theme === 'dark' || theme === 'light' ? theme : 'system', desktop: desktop === 'dark' ? 'dark' : 'light' };
  } catch {
    return { theme: 'system', desktop: 'light' };
  }
}

export function writeLastTheme(file: string, last: LastTheme): void {
  try {
    writeWhole(file, JSON.stringify(last));
  } catch {
    // The next start will only flash.
  }
}

/** A new window has the color of the desktop's toolkit until its page is painted, so on a light desktop it would flash. */
export const needsDarkToolkit = ({ theme, desktop }: LastTheme): boolean =>
  process.platform === 'linux' && theme === 'dark' && desktop === 'light';
