import { useState } from 'react';
import { Segmented } from '../../../kit/segmented.js';
import { SettingsRow, SettingsSection } from '../../../kit/settings-rows.js';
import { Slider } from '../../../kit/slider.js';
import {
  DEFAULT_RADIUS,
  MIN_TEXT_CONTRAST,
  THEME_COLORS,
  THEME_DEFAULTS,
  THEME_RADIUS_MAX,
  THEME_RADIUS_STEP,
  textContrast,
  type CustomTheme,
  type Palette,
  type ThemeColor,
} from '../../../stores/theme-colors.js';
import { setCustomTheme, themeColorsFor } from '../../../stores/theme.js';
import { RowWarning } from '../RowWarning.js';
import { ThemeColorRow } from './ThemeColorRow.js';
import { ThemePreview } from './ThemePreview.js';

const PALETTES = [
  { value: 'light', label: 'Light' },
  { value: 'dark', label: 'Dark' },
] as const;

/** The colours of one palette and the corner radius, with their preview. */
export function PaletteEditor({ theme, firstPalette }: { theme: CustomTheme; firstPalette: Palette }) {
  const [palette, setPalette] = useState(firstPalette);
  const colors = { ...THEME_DEFAULTS[palette], ...themeColorsFor(theme, palette) };
  const radius = theme.radius ?? DEFAULT_RADIUS;
  const contrast = textContrast(palette, colors);
  function setColor(name: ThemeColor, color: string | null): void {
    const { [name]: _, ...others } = theme[palette];
    setCustomTheme({ ...theme, [palette]: color ? { ...theme[palette], [name]: color } : others });
  }
  return (
    <>
      <SettingsSection
        title="Colours"
        description="Edit the light and dark palettes separately. Unset colours keep the defaults."
      >
        <SettingsRow label="Palette">
          <Segmented aria-label="Palette" options={PALETTES} value={palette} onChange={setPalette} />
        </SettingsRow>
        {THEME_COLORS.map(({ name, label }) => (
          <ThemeColorRow
            key={`${palette} ${name}`}
            label={label}
            value={colors[name]}
            overridden={name in theme[palette]}
            onChange={color => setColor(name, color)}
          />
        ))}
        <SettingsRow label="Corner radius" hint={`${radius} rem`}>
          <Slider
            className="w-40"
            aria-label="Corner radius"
            max={THEME_RADIUS_MAX}
            step={THEME_RADIUS_STEP}
            value={[radius]}
            onValueChange={([next = radius]) => setCustomTheme({ ...theme, radius: next })}
          />
        </SettingsRow>
        {contrast < MIN_TEXT_CONTRAST && (
          <RowWarning>
            Text on the background has a contrast of {contrast.toFixed(1)}:1, below the {MIN_TEXT_CONTRAST}:1 that WCAG AA asks
            for. Text may be hard to read.
          </RowWarning>
        )}
      </SettingsSection>
      <SettingsSection title={`Preview (${palette})`}>
        <ThemePreview colors={colors} radius={radius} />
      </SettingsSection>
    </>
  );
}
