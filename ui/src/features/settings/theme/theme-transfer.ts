// Saves the custom theme to a file, and reads it from one.
import { toast } from '../../../kit/toaster.js';
import { THEME_FILE_MAX_BYTES, type CustomTheme } from '../../../stores/theme-colors.js';
import { parseThemeFile } from '../../../stores/theme-file.js';
import { setCustomTheme } from '../../../stores/theme.js';

export function exportTheme({ version, light, dark, radius }: CustomTheme): void {
  const text = JSON.stringify({ version, light, dark, radius }, null, 2);
  // The link is not added to the document, where a click on it would open the system's browser.
  const link = document.createElement('a');
  link.href = URL.createObjectURL(new Blob([text], { type: 'application/json' }));
  link.download = 'quorvel-desktop-theme.json';
  link.click();
  URL.revokeObjectURL(link.href);
}

async function readTheme(file: File): Promise<ReturnType<typeof parseThemeFile>> {
  if (file.size > THEME_FILE_MAX_BYTES) return { error: 'Theme files can be at most 10 KB.' };
  try {
    return parseThemeFile(JSON.parse(await file.text()));
  } catch {
    return { error: 'The file is not valid JSON.' };
  }
}

export async function importTheme(file: File): Promise<void> {
  const read = await readTheme(file);
  if ('error' in read) return void toast.error(read.error);
  setCustomTheme(read.theme);
  toast.success('Theme imported');
}
