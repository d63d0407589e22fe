/*
 * Draws one usage limit as a label, a small coloured bar and a rounded percentage, with the time
 * until its reset as the tooltip.
 */
import type { UsageWindow } from '#contract/usage.js';
import { cx } from '../../kit/cx.js';
import { formatResetsIn } from './usage-text.js';

const USAGE_WARN_PERCENT = 80;
const USAGE_FULL_PERCENT = 95;

/**
 * Both limits are inclusive: 79 has the normal colour, 80 to 94 warn, and from 95 on the bar is
 * red or whatever the theme uses for destructive.
 */
function fillOf(percent: number): string {
  if (percent >= USAGE_FULL_PERCENT) return 'bg-destructive';
  return percent >= USAGE_WARN_PERCENT ? 'bg-warning' : 'bg-chart-usage';
}

export const UsageBar = ({ window: { label, usedPercent, resetsAt } }: { window: UsageWindow }) => (
  <span
    title={resetsAt ? `Resets in ${formatResetsIn(resetsAt)}` : undefined}
    className="flex items-center gap-1.5 text-xs text-muted-foreground"
  >
    {label}
    <span className="h-1 w-12 overflow-hidden rounded-full bg-selected">
      {/* The bar has a minimum width, or a few percent would be invisible. */}
      <span
        className={cx('block h-full rounded-full', fillOf(usedPercent))}
        style={{ width: `${usedPercent > 0 ? Math.max(3, usedPercent) : 0}%` }}
      />
    </span>
    <span className="tabular-nums">{Math.round(usedPercent)}%</span>
  </span>
);
