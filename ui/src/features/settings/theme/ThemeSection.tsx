/*
 * Lays out the theme settings: mode, accent presets, palette editor, and the export, import and
 * reset of the whole theme. The theme itself lives in the stores: the hooks read it, and each
 * control writes a complete new theme back or calls a function that does. The only thing held here
 * is a ref to the hidden file input.
 */
import { useRef, type ChangeEvent } from 'react';
import { Download, Monitor, Moon, Sun, Undo2, Upload } from 'lucide-react';
import { Dot } from '../../../kit/badge.js';
import { Button } from '../../../kit/button.js';
import { Segmented } from '../../../kit/segmented.js';
import { SettingsRow, SettingsSection } from '../../../kit/settings-rows.js';
import { useIsDark, useThemeMode } from '../../../stores/theme-mode.js';
import { accentPresets, resetTheme, setCustomTheme, useCustomTheme, useWorkspaceAccent } from '../../../stores/theme.js';
import { PaletteEditor } from './PaletteEditor.js';
import { exportTheme, importTheme } from './theme-transfer.js';

const MODES = [
  { value: 'system', label: 'System', icon: <Monitor /> },
  { value: 'light', label: 'Light', icon: <Sun /> },
  { value: 'dark', label: 'Dark', icon: <Moon /> },
] as const;

const ACCENT_USE = 'Buttons, focus rings and highlights. Applies to both light and dark.';

/**
 * Handles the hidden file input. The import runs on without being awaited, since importTheme
 * reports both success and a bad file in a toast.
 */
function importChosenFile({ target }: ChangeEvent<HTMLInputElement>): void {
  // Must be read before the value is cleared, as clearing it also empties the input's file list.
  // It is undefined when no file was chosen.
  const file = target.files?.[0];
  target.value = ''; // otherwise the same file could not be chosen again
  if (file) void importTheme(file);
}

export function ThemeSection() {
  const mode = useThemeMode();
  const theme = useCustomTheme();
  const workspaceAccent = useWorkspaceAccent();
  // Also serves as the key of PaletteEditor, so a switch between light and dark mounts the editor
  // anew, starting with the palette now in effect.
  const paletteInEffect = useIsDark() ? 'dark' : 'light';
  // The browser's own file input stays hidden; the Import button opens its dialog by clicking it
  // through this ref.
  const chooser = useRef<HTMLInputElement>(null);
  // Writes the accent into both palettes and copies everything else, so other custom colours and
  // the radius survive. A preset counts as pressed only when both palettes hold its colour; after
  // the accent of just one was changed, no preset may be pressed.
  const setAccent = (accent: string) =>
    setCustomTheme({ ...theme, light: { ...theme.light, accent }, dark: { ...theme.dark, accent } });
  return (
    <>
      <SettingsSection title="Mode">
        <SettingsRow label="Light or dark" hint="System follows your computer's light or dark setting.">
          <Segmented aria-label="Light or dark" options={MODES} value={mode.theme} onChange={mode.setTheme} />
        </SettingsRow>
      </SettingsSection>
      <SettingsSection
        title="Accent"
        description={
          workspaceAccent ? `${ACCENT_USE} Without a choice here, the app follows your Quorvel workspace theme.` : ACCENT_USE
        }
      >
        <div className="flex flex-wrap gap-2 p-3">
          {accentPresets().map(({ name, color }) => (
            <Button
              key={name}
              icon={<Dot color={color} className="size-3" />}
              aria-pressed={theme.light.accent === color && theme.dark.accent === color}
              onClick={() => setAccent(color)}
            >
              {name}
            </Button>
          ))}
        </div>
      </SettingsSection>
      <PaletteEditor key={paletteInEffect} theme={theme} firstPalette={paletteInEffect} />
      <SettingsSection title="Share and reset">
        <SettingsRow label="Theme file" hint="Export to back up or share; import a theme exported from this app.">
          <Button icon={<Download />} onClick={() => exportTheme(theme)}>
            Export
          </Button>
          <Button icon={<Upload />} onClick={() => chooser.current?.click()}>
            Import
          </Button>
          <input ref={chooser} hidden type="file" accept="application/json,.json" onChange={importChosenFile} />
        </SettingsRow>
        <SettingsRow label="Reset to default" hint="Removes all custom colours and the radius.">
          <Button icon={<Undo2 />} onClick={resetTheme}>
            Reset
          </Button>
        </SettingsRow>
      </SettingsSection>
    </>
  );
}
