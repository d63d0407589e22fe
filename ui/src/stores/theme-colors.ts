// The colours that users may choose, and the values derived from them. All functions are pure.

export type Palette = 'light' | 'dark';
export type ThemeColor = 'accent' | 'background' | 'foreground' | 'muted' | 'border';
export type ThemeColors = Partial<Record<ThemeColor, string>>;

/** A colour that is not named keeps its default. */
export interface CustomTheme {
  version: 1;
  light: ThemeColors;
  dark: ThemeColors;
  /** In rem. */
  radius?: number;
}

export const EMPTY_THEME: CustomTheme = Object.freeze({ version: 1, light: Object.freeze({}), dark: Object.freeze({}) });

/** The editable colours with their labels, in the order in which they are shown and written. */
export const THEME_COLORS: readonly { name: ThemeColor; label: string }[] = [
  { name: 'accent', label: 'Accent' },
  { name: 'background', label: 'Background' },
  { name: 'foreground', label: 'Text' },
  { name: 'muted', label: 'Muted surface' },
  { name: 'border', label: 'Border' },
];

/** As theme.css has them. */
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
/** Below it, text on the background is hard to read. */
export const MIN_TEXT_CONTRAST = 4.5;
/** Below it, nobody sees that there is any text. */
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

/** "#" and six lower-case digits, or null. Nothing else may get into a style. */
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

/** As WCAG 2 reckons it, from 1 to 21; 21 too when either is no colour. */
export function contrastRatio(a: unknown, b: unknown): number {
  const [one, other] = [normalizeHex(a), normalizeHex(b)];
  if (!one || !other) return 21;
  const [darker, lighter] = [luminance(one), luminance(other)].sort((x, y) => x - y) as [number, number];
  return (lighter + 0.05) / (darker + 0.05);
}

/** Of text on the background. A colour that is not chosen has its default. */
export function textContrast(palette: Palette, colors: ThemeColors): number {
  const { foreground, background } = { ...THEME_DEFAULTS[palette], ...colors };
  return contrastRatio(foreground, background);
}

/** White or black, whichever is easier to read on the colour. */
export const textOn = (color: string): string =>
  contrastRatio(color, '#ffffff') >= contrastRatio(color, '#000000') ? '#ffffff' : '#000000';

/** The style variables that the colours of one palette set. */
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

/** The colour of the user's workspace stands in for an accent that was not chosen; on dark only where it can be seen. */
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
