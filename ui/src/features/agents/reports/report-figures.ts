// Calculates shares and ratios from a report.
import type { TokenTotals, UsagePeriod } from '../../../api/agent-report.js';
import { timeFormat } from '../../../kit/dates.js';
import { localDay } from '../../../shared/format/dates.js';

const HEAT_THRESHOLDS = [0.25, 0.5, 0.75];
const HEAT_STRENGTHS = [25, 50, 75, 100];
const MIX_STRENGTHS = [100, 60, 30];
/** In per cent, so that every value above 0 has a visible bar. */
const SMALLEST_BAR = 2;

/** The colour of all charts, at a strength in per cent. */
export const usageTint = (strength: number): string => `color-mix(in oklab, var(--chart-usage) ${strength}%, transparent)`;

export const mostTokens = (rows: readonly { tokens: number }[]): number =>
  rows.reduce((most, { tokens }) => Math.max(most, tokens), 0);

/** In per cent of the longest bar. */
export const barLength = (tokens: number, most: number): number =>
  tokens > 0 ? Math.max(SMALLEST_BAR, (tokens / most) * 100) : 0;

/** In per cent, and 0 for a day without tokens. */
export const heatStrength = (tokens: number, most: number): number =>
  tokens > 0 ? HEAT_STRENGTHS[HEAT_THRESHOLDS.filter(step => tokens / most > step).length]! : 0;

/** Near 0% and 100%, the result has a decimal, so that 99.9% is not shown as 100%. */
export function cacheShare({ total, cache_read, cache_write }: TokenTotals): string {
  if (total === 0) return '0%';
  const share = ((cache_read + cache_write) / total) * 100;
  return `${share > 99 || share < 1 ? share.toFixed(1) : Math.round(share)}%`;
}

/** The largest part first. */
export function tokenMix({ total, input, output, cache_read, cache_write }: TokenTotals) {
  const parts = [
    { label: 'Prompt cache', value: cache_read + cache_write },
    { label: 'Output', value: output },
    { label: 'Input', value: input },
  ];
  return parts
    .sort((one, other) => other.value - one.value)
    .map(({ label, value }, at) => {
      const percent = (value / (total || 1)) * 100;
      const share = value > 0 && percent < 0.1 ? '<0.1%' : `${percent.toFixed(1)}%`;
      return { label, value, share, color: usageTint(MIX_STRENGTHS[at]!) };
    });
}

function periodLabel(options: Intl.DateTimeFormatOptions, toDay = (period: string) => period) {
  const format = timeFormat(options);
  return (period: string): string => {
    const day = localDay(toDay(period));
    return day ? format(day) : period;
  };
}
export const dayLabel = periodLabel({ month: 'short', day: 'numeric' });
export const weekdayLabel = periodLabel({ weekday: 'short', month: 'short', day: 'numeric' });
export const monthLabel = periodLabel({ month: 'short', year: '2-digit' }, month => `${month}-01`);

export function dailySubtitle(days: readonly UsagePeriod[]): string {
  const active = days.filter(({ tokens }) => tokens > 0);
  const most = mostTokens(active);
  const busiest = active.find(({ tokens }) => tokens === most);
  return `Tokens per day, last 6 weeks. ${active.length} active days${busiest ? `, busiest ${dayLabel(busiest.period)}` : ''}`;
}
