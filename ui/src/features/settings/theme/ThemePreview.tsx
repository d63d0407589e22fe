/*
 * Renders sample controls in a given palette and radius by setting CSS variables on their wrapper,
 * where they override the page's values for this subtree alone. The wrapper is inert, so the
 * sample buttons can be neither focused nor clicked.
 */
import type { CSSProperties } from 'react';
import { Badge } from '../../../kit/badge.js';
import { Button } from '../../../kit/button.js';
import { textOn, THEME_COLORS, THEME_CSS_VARIABLES, type ThemeColor } from '../../../stores/theme-colors.js';

/** Some controls in a palette that may not be the present one. */
export function ThemePreview({ colors, radius }: { colors: Record<ThemeColor, string>; radius: number }) {
  // A theme colour can feed several CSS variables, so each colour becomes a list of [variable,
  // value] pairs, flattened into one list for Object.fromEntries.
  const chosen = THEME_COLORS.flatMap(({ name }) => THEME_CSS_VARIABLES[name].map(variable => [variable, colors[name]]));
  // The order matters: the entries after the spread replace a pair of the same name from chosen.
  const style = {
    ...Object.fromEntries(chosen),
    '--primary-foreground': textOn(colors.accent),
    '--radius': `${radius}rem`,
    // theme.css calculates these at the root, from the present palette.
    '--raised': colors.background,
    '--edge': colors.border,
    '--muted-foreground': `color-mix(in oklab, ${colors.foreground} 64%, ${colors.background})`,
  } as CSSProperties;
  return (
    <div inert style={style} className="flex flex-col gap-2 rounded-[inherit] bg-background p-4 text-foreground">
      <div className="flex flex-wrap items-center gap-2">
        <span className="font-medium">PRJ-42 Fix the login redirect</span>
        <Badge>In progress</Badge>
      </div>
      <p className="text-muted-foreground">The agent opened a pull request and is waiting for review.</p>
      <div className="mt-1 flex gap-2">
        <Button kind="primary">Open task</Button>
        <Button>Agent Board</Button>
      </div>
    </div>
  );
}
