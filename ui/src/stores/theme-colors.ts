// The colours that users can choose, and the values that are derived from them.

export type Palette = 'light' | 'dark';
export type ThemeColor = 'accent' | 'background' | 'foreground' | 'muted' | 'border';
export type ThemeColors = Partial<Record<ThemeColor, string>>;

/** Colours that are missing here keep their defaults. */
export interface CustomTheme {
  version: 1;
  light: ThemeColors;
  dark: ThemeColors;
  /** In rem. */
  radius?: number;
}

export const EMPTY_THEME: CustomTheme = Object.freeze({ version: 1, light: Object.freeze({}), dark: Object.freeze({}) });

/** The colours that users can change, with their labels, in the order in which they are shown and stored. */
export const THEME_COLORS: readonly { name: ThemeColor; label: string }[] = [
  { name: 'accent', label: 'Accent' },
  { name: 'background', label: 'Background' },
  { name: 'foreground', label: 'Text' },
  { name: 'muted', label: 'Muted surface' },
  { name: 'border', label: 'Border' },
];

/** The same values as in theme.css. */
export const THEME_DEFAULTS: Record<Palette, Record<ThemeColor, string>> = {
  light: { accent: '#171717', background: '#ffffff', foreground: '#0a0a0a', muted: '#f5f5f5', border: '#e5e5e5' },
  dark: { accent: '#e5e5e5', background: '#0a0a0a', foreground: '#fafafa', muted: '#262626', border: '#2e2e2e' },
};

export const THEME_CSS_VARIABLES: Record<ThemeColor, readonly string[]> = {
  accent: ['--primary', '--ring', '--sidebar-primary', '--sidebar-ring'],
  background: ['--background', '--card', '--popover'],
  foreground: ['--foreground', '--card-foreground', '--popover-foreground', '--sidebar-foreground'],
  muted: ['--muted', '--secondary', '--accent', '--sidebar-accent'],
  border: ['--border', '--input', '--sidebar-border'],
};
const TEXT_ON_ACCENT = ['--primary-foreground', '--sidebar-primary-foreground'];

export const THEME_RADIUS_MAX = 1.25;
export const THEME_RADIUS_STEP = 0.125;
export const DEFAULT_RADIUS = 0.625;
export const THEME_FILE_MAX_BYTES = 10_240;
/** With less contrast, text is hard to read. */
export const MIN_TEXT_CONTRAST = 4.5;
/** With less contrast, text cannot be seen. */
export const MIN_VISIBLE_CONTRAST = 1.5;
const MIN_WORKSPACE_ACCENT_CONTRAST = 3;

export const BRAND_ACCENT = '#f47722';
export const ACCENT_PRESETS: readonly { name: string; color: string }[] = [
  { name: 'Quorvel', color: BRAND_ACCENT },
  { name: 'Blue', color: '#2563eb' },
  { name: 'Green', color: '#16a34a' },
  { name: 'Violet', color: '#7c3aed' },
  { name: 'Rose', color: '#e11d48' },
];

/** Returns "#" and six lower-case digits, or null. Nothing else may get into a style. */
export function normalizeHex(value: unknown): string | null {
  const digits = typeof value === 'string' && /^#([0-9a-f]{3}|[0-9a-f]{6})$/.exec(value.trim().toLowerCase())?.[1];
  if (!digits) return null;
  return `#${digits.length === 3 ? digits.replace(/./g, '$&$&') : digits}`;
}

function luminance(hex: string): number {
  const [red, green, blue] = [1, 3, 5].map(at => {
    const c = parseInt(hex.slice(at, at + 2), 16) / 255;
    return c <= 0.03928 ? c / 12.92 : ((c + 0.055) / 1.055) ** 2.4;
  }) as [number, number, number];
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

/** The contrast by WCAG 2, from 1 to 21. Also 21 if one of the values is not a colour. */
export function contrastRatio(a: unknown, b: unknown): number {
  const [one, other] = [normalizeHex(a), normalizeHex(b)];
  if (!one || !other) return 21;
  const [darker, lighter] = [luminance(one), luminance(other)].sort((x, y) => x - y) as [number, number];
  return (lighter + 0.05) / (darker + 0.05);
}

/** The contrast between text and background. A colour that was not chosen has its default. */
export function textContrast(palette: Palette, colors: ThemeColors): number {
  const { foreground, background } = { ...THEME_DEFAULTS[palette], ...colors };
  return contrastRatio(foreground, background);
}

/** White or black, whichever is easier to read on the colour. */
export const textOn = (color: string): string =>
  contrastRatio(color, '#ffffff') >= contrastRatio(color, '#000000') ? '#ffffff' : '#000000';

/** The style variables for the colours of one palette. */
export function cssDeclarations(colors: ThemeColors): string {
  const set = (names: readonly string[], color: string) => names.map(name => `${name}: ${color};`);
  const accent = normalizeHex(colors.accent);
  return [
    ...THEME_COLORS.flatMap(({ name }) => {
      const color = normalizeHex(colors[name]);
      return color ? set(THEME_CSS_VARIABLES[name], color) : [];
    }),
    ...(accent ? set(TEXT_ON_ACCENT, textOn(accent)) : []),
  ].join(' ');
}

/** Uses the colour of the user's workspace if the user has not chosen an accent. On dark, only if it can be seen there. */
export function themeWithAccent(theme: CustomTheme, accent: string | null): CustomTheme {
  if (!accent) return theme;
  const darkBackground = normalizeHex(theme.dark.background) ?? THEME_DEFAULTS.dark.background;
  const visible = contrastRatio(accent, darkBackground) >= MIN_WORKSPACE_ACCENT_CONTRAST;
  return {
    ...theme,
    light: { accent, ...theme.light },
    dark: visible ? { accent, ...theme.dark } : theme.dark,
  };
}
