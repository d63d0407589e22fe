// The report's charts. They consist of sized boxes, and so follow the theme and the width of the pane.
import { useState, type KeyboardEvent } from 'react';
import { counted } from '#contract/counted.js';
import type { TokenTotals, UsagePeriod } from '../../../api/agent-report.js';
import { Dot } from '../../../kit/badge.js';
import { cx } from '../../../kit/cx.js';
import { StackedBar } from '../../../kit/meter.js';
import { tooltipBox } from '../../../kit/tooltip.js';
import { formatTokenCount } from '../../../shared/format/format-number.js';
import { barLength, heatStrength, mostTokens, tokenMix, usageTint, weekdayLabel } from './report-figures.js';

/**
 * Counted back from the last period, so the newest bar has a label at any length: of 8 periods,
 * the ones at 7, 4 and 1 are labelled.
 */
const AXIS_LABEL_EVERY = 3;
/**
 * The number of columns follows from this: 42 days give 21 columns, and an odd count leaves the
 * last cell of the second row empty. The cells fill row by row, so the upper row holds the earlier
 * days.
 */
const HEAT_ROWS = 2;

const usageText = ({ tokens, sessions }: UsagePeriod) => `${formatTokenCount(tokens)} tokens, ${counted(sessions, 'session')}`;

/**
 * Needs the values to be direct children of the element with this handler, in the order of the
 * data. An extra wrapper around them would break the search for the focused one.
 */
function moveBetweenValues({ key, target, currentTarget }: KeyboardEvent<HTMLElement>): void {
  const values = [...currentTarget.children] as HTMLElement[];
  const step = { ArrowLeft: -1, ArrowRight: 1 }[key];
  // Other keys have no step. Left on the first value looks up index -1 and Right on the last one
  // looks past the end; both find nothing, so the focus stays and does not wrap around.
  if (step) values[values.indexOf(target as HTMLElement) + step]?.focus();
}

/** The Tab key stops once at a chart, at first on its newest value. The arrow keys move between the values, and show them. */
function useValueStops(count: number) {
  // Infinity means that no value has had the focus yet, which the next line turns into the last
  // index.
  const [chosen, setChosen] = useState(Infinity);
  // Keeps a stop when the data gets shorter: with 9 chosen and 7 values left, it is 6. Without
  // data it is -1, which matches no value.
  const stop = Math.min(chosen, count - 1);
  return (at: number, text: string) => ({
    role: 'img',
    'aria-label': text,
    tabIndex: at === stop ? 0 : -1,
    // Runs for arrow keys, Tab and clicks alike, so Tab later returns to the value visited last.
    onFocus: () => setChosen(at),
  });
}

/**
 * The full-height column takes hover and focus, not the bar in it, so a period without tokens can
 * still show its tooltip. Tooltips in the first half start at the left edge of their bar and the
 * others end at the right edge, which keeps them over the chart.
 */
export function UsageBarChart({ data, label }: { data: readonly UsagePeriod[]; label: (period: string) => string }) {
  // This is 0 without any use. barLength then returns 0 before it divides.
  const most = mostTokens(data);
  const valueProps = useValueStops(data.length);
  return (
    <div className="text-xs text-muted-foreground tabular-nums">
      <div className="flex justify-between border-b border-dashed pb-0.5">
        <span>{formatTokenCount(most)}</span>
        <span>tokens</span>
      </div>
      <div role="group" aria-label="Tokens per period" onKeyDown={moveBetweenValues} className="group/chart flex h-32 border-b">
        {data.map((period, at) => (
          <div
            key={period.period}
            {...valueProps(at, `${label(period.period)}: ${usageText(period)}`)}
            className="group/bar flex min-w-0 flex-1 focus-inset items-end justify-center px-0.5"
          >
            <div className="relative w-full max-w-14" style={{ height: `${barLength(period.tokens, most)}%` }}>
              <div className="size-full rounded-t-[3px] bg-chart-usage transition-opacity group-hover/bar:opacity-100! group-hover/chart:opacity-50" />
              <div
                className={cx(
                  tooltipBox,
                  'pointer-events-none absolute bottom-full z-10 mb-1 hidden w-max group-hover/bar:block group-focus-visible/bar:block',
                  at < data.length / 2 ? 'left-0' : 'right-0',
                )}
              >
                <p className="font-medium">{label(period.period)}</p>
                <p>{usageText(period)}</p>
              </div>
            </div>
          </div>
        ))}
      </div>
      <div className="mt-1 flex h-4">
        {data.map(({ period }, at) => (
          <span key={period} className="flex min-w-0 flex-1 justify-center whitespace-nowrap">
            {(data.length - 1 - at) % AXIS_LABEL_EVERY === 0 && label(period)}
          </span>
        ))}
      </div>
    </div>
  );
}

/**
 * Each cell's text appears as its label, as its title for the mouse, and below the grid for the
 * keyboard. The line below has a fixed height, so the layout does not jump when it fills.
 */
export function DailyHeatGrid({ days }: { days: readonly UsagePeriod[] }) {
  const most = mostTokens(days);
  const valueProps = useValueStops(days.length);
  // Read from the label of the focused cell, as focus events bubble to the group in React. Between
  // two cells, blur comes before focus, so the new text wins.
  const [focused, setFocused] = useState<string | null>(null);
  return (
    <>
      <div
        role="group"
        aria-label="Tokens per day, last six weeks"
        onKeyDown={moveBetweenValues}
        onFocus={event => setFocused(event.target.ariaLabel)}
        onBlur={() => setFocused(null)}
        className="grid gap-[3px]"
        style={{ gridTemplateColumns: `repeat(${Math.ceil(days.length / HEAT_ROWS)}, minmax(0, 1fr))` }}
      >
        {days.map((day, at) => (
          <div
            key={day.period}
            {...valueProps(at, `${weekdayLabel(day.period)}: ${usageText(day)}`)}
            title={`${weekdayLabel(day.period)}: ${usageText(day)}`}
            className="aspect-square rounded-[3px] bg-selected"
            style={day.tokens > 0 ? { background: usageTint(heatStrength(day.tokens, most)) } : undefined}
          />
        ))}
      </div>
      <p className="mt-1.5 h-4 text-xs text-muted-foreground">{focused}</p>
    </>
  );
}

/**
 * Bar and list share the same parts, so their order and colours agree. Without tokens the list
 * still has its three rows, each with 0.0%.
 */
export function TokenMixBar({ tokens }: { tokens: TokenTotals }) {
  const parts = tokenMix(tokens);
  return (
    <>
      <StackedBar label="Token mix" parts={parts} />
      <ul className="mt-2.5 tabular-nums">
        {parts.map(({ label, value, share, color }) => (
          <li key={label} className="flex items-center gap-2">
            <Dot color={color} />
            <span className="flex-1">{label}</span>
            <span>{formatTokenCount(value)}</span>
            <span className="w-12 text-right text-muted-foreground">{share}</span>
          </li>
        ))}
      </ul>
    </>
  );
}
