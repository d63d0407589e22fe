// Which widgets are on the empty Home screen, with their order and size.
import { AlarmClock, CalendarClock, SquareTerminal } from 'lucide-react';
import { numberOf, recordOf } from '#contract/values.js';
import { AgentBoardIcon } from '../../../shared/agents/agent-board-icon.js';
import { readStoredJson, writeStoredJson } from '../../../stores/stored-values.js';

const LAYOUT_KEY = 'qv.home.layout';
/** What earlier versions stored: a list of kinds, without sizes. */
const OLD_WIDGETS_KEY = 'qv.home.widgets';

export const GRID_COLUMNS = 6;
export const GRID_ROW_HEIGHT = 72;
export const GRID_GAP = 16;
const MIN_SPAN = 2;
const MAX_ROWS = 8;
const DEFAULT_WIDTH = 3;
const DEFAULT_HEIGHT = 4;

export const WIDGETS = {
  overdue: { title: 'Overdue', Icon: AlarmClock },
  upcoming: { title: 'Upcoming', Icon: CalendarClock },
  launch: { title: 'Quick launch', Icon: SquareTerminal },
  agents: { title: 'Agent activity', Icon: AgentBoardIcon },
};
export type WidgetKind = keyof typeof WIDGETS;
export const WIDGET_KINDS = Object.keys(WIDGETS) as WidgetKind[];

export interface HomeWidget {
  kind: WidgetKind;
  /** In columns. */
  w: number;
  /** In rows. */
  h: number;
}
export type HomeLayout = readonly HomeWidget[];

const clampSize = (value: number, least: number, most: number) => Math.min(most, Math.max(least, Math.round(value)));

/** Uses the nearest size that the grid allows. */
export const newWidget = (kind: WidgetKind, w = DEFAULT_WIDTH, h = DEFAULT_HEIGHT): HomeWidget => ({
  kind,
  w: clampSize(w, MIN_SPAN, GRID_COLUMNS),
  h: clampSize(h, MIN_SPAN, MAX_ROWS),
});

function readLayout(entries: unknown[]): HomeLayout {
  const layout = new Map<WidgetKind, HomeWidget>();
  for (const { kind: named, w, h } of entries.map(recordOf)) {
    const kind = WIDGET_KINDS.find(known => known === named);
    if (kind && !layout.has(kind)) layout.set(kind, newWidget(kind, numberOf(w) || undefined, numberOf(h) || undefined));
  }
  return [...layout.values()];
}

export function loadHomeLayout(): HomeLayout {
  const stored = readStoredJson(LAYOUT_KEY);
  if (Array.isArray(stored)) return readLayout(stored);
  const old = readStoredJson(OLD_WIDGETS_KEY);
  return readLayout((Array.isArray(old) ? old : WIDGET_KINDS).map((kind: unknown) => ({ kind })));
}

export const saveHomeLayout = (layout: HomeLayout): void => writeStoredJson(LAYOUT_KEY, layout);
