/*
 * Turns an unknown value into a theme in its normal form, or into one sentence about the first
 * thing that is wrong with it. The checks go from the outside in: shape, keys, version, the
 * colours of light and then dark, and the radius last. The first one that fails throws a
 * `Refusal`, and `parseThemeFile` turns it into the returned error. Text that could not be seen is
 * no reason to refuse a theme: those colours are left out without a message.
 */
import { isRecord } from '#contract/values.js';
import {
  MIN_VISIBLE_CONTRAST,
  THEME_COLORS,
  THEME_RADIUS_MAX,
  normalizeHex,
  textContrast,
  type CustomTheme,
  type Palette,
  type ThemeColors,
} from './theme-colors.js';

const KEYS = ['version', 'light', 'dark', 'radius'];
const NAMES = THEME_COLORS.map(({ name }) => name as string);

class Refusal extends Error {}

/** Drops the colours of text and background if the text could not be seen. Otherwise the whole app would be invisible. */
function visibleColors(palette: Palette, colors: ThemeColors): ThemeColors {
  // Missing colours count with their defaults, so a single chosen colour can fail: a dark
  // background of #ffffff under the default text #fafafa has a contrast of about 1.04.
  if (textContrast(palette, colors) >= MIN_VISIBLE_CONTRAST) return colors;
  const { foreground: _, background: __, ...others } = colors;
  return others;
}

function colorsOf(palette: Palette, value: unknown): ThemeColors {
  // Null and a missing palette both mean that no colours were chosen.
  if (!isRecord(value ?? {})) throw new Refusal(`"${palette}" must be an object of colours.`);
  const colors = Object.fromEntries(
    Object.entries(value ?? {}).map(([name, color]) => {
      if (!NAMES.includes(name)) throw new Refusal(`Unknown colour "${palette}.${name}".`);
      const hex = normalizeHex(color);
      if (!hex) throw new Refusal(`"${palette}.${name}" must be a hex colour like #f47722.`);
      return [name, hex];
    }),
  );
  return visibleColors(palette, colors);
}

function themeOf(value: unknown): CustomTheme {
  if (!isRecord(value)) throw new Refusal('The file is not a theme.');
  const unknown = Object.keys(value).find(key => !KEYS.includes(key));
  // Comes before the check of the version, so a file with both faults is told about the key.
  if (unknown !== undefined) throw new Refusal(`Unknown theme key "${unknown}".`);
  if (value['version'] !== 1) throw new Refusal('Unsupported theme version.');
  const colors = { light: colorsOf('light', value['light']), dark: colorsOf('dark', value['dark']) };
  const radius = value['radius'];
  if (radius === undefined) return { version: 1, ...colors };
  // Written as a negated range so that NaN is refused, too: every comparison with it is false.
  if (typeof radius !== 'number' || !(radius >= 0 && radius <= THEME_RADIUS_MAX))
    throw new Refusal(`Radius must be a number from 0 to ${THEME_RADIUS_MAX}.`);
  return { version: 1, ...colors, radius };
}

/** Checks a theme from a file or from storage. Returns the theme, or one sentence that says what is wrong. */
export function parseThemeFile(value: unknown): { theme: CustomTheme } | { error: string } {
  try {
    return { theme: themeOf(value) };
  } catch (e) {
    if (e instanceof Refusal) return { error: e.message };
    // Anything but a `Refusal` is a fault in the code, not in the theme, so it is not shown as a
    // sentence about the file.
    throw e;
  }
}
