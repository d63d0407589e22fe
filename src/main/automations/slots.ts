// When an automation is due. A slot is one moment of its schedule, in milliseconds since 1970.
import type { Automation, AutomationRun, AutomationSchedule, DaySchedule } from '../../contract/automations.js';
import { counted } from '../../contract/counted.js';

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;
/** A slot that is handled later than this counts as missed. */
const CATCH_UP_GRACE_MS = 300_000;
const SLOT_SCAN_LIMIT = 400;
/** Every schedule has a slot within this many days. */
const DAYS_TO_A_SLOT = 8;
/** The days of the week; 0 is Sunday. */
const DAYS: Record<DaySchedule['kind'], number[]> = { daily: [0, 1, 2, 3, 4, 5, 6], weekdays: [1, 2, 3, 4, 5] };

type Timing = Pick<Automation, 'schedule' | 'armedAt' | 'lastSlotAt'>;

export interface DueSlots {
  first: number;
  latest: number;
  /** At most 400. */
  count: number;
}

/** The first slot after a time. Intervals count from the anchor; times of day follow the local calendar. */
export function nextSlot(schedule: AutomationSchedule, after: number, anchor: number): number {
  if (schedule.kind === 'interval') {
    const period = schedule.hours * HOUR_MS;
    return anchor + (Math.floor((after - anchor) / period) + 1) * period;
  }
  const [hour, minute] = schedule.time.split(':').map(Number);
  const from = new Date(after);
  for (let day = 0; day < DAYS_TO_A_SLOT; day++) {
    const slot = new Date(from.getFullYear(), from.getMonth(), from.getDate() + day, hour, minute);
    if (slot.getTime() > after && DAYS[schedule.kind].includes(slot.getDay())) return slot.getTime();
  }
  return Infinity; // `after` is beyond the calendar's end
}

const handledUpTo = ({ armedAt, lastSlotAt }: Timing) => lastSlotAt ?? armedAt;

export function dueSlots(timing: Timing, now: number): DueSlots | null {
  const after = (time: number) => nextSlot(timing.schedule, time, timing.armedAt);
  const first = after(handledUpTo(timing));
  if (first > now) return null;
  let latest = first;
  let count = 1;
  for (; count < SLOT_SCAN_LIMIT && after(latest) <= now; count++) latest = after(latest);
  // The remaining slots count as handled, too, or they would cause a second catch-up run.
  for (let slot = after(Math.max(latest, now - DAYS_TO_A_SLOT * DAY_MS)); slot <= now; slot = after(slot)) latest = slot;
  return { first, latest, count };
}

export type RunCause = Pick<AutomationRun, 'trigger' | 'slotAt' | 'note'>;

/** Several due slots lead to one run. */
export function causeOf({ first, latest, count }: DueSlots, now: number): RunCause {
  if (count === 1 && now - first <= CATCH_UP_GRACE_MS) return { trigger: 'schedule', slotAt: latest, note: null };
  const missed = count < SLOT_SCAN_LIMIT ? counted(count, 'scheduled run') : 'many scheduled runs';
  return { trigger: 'catchup', slotAt: latest, note: `Missed ${missed} while the app was closed; ran once to catch up.` };
}

/** Whether the clock was set back by more than one period. After a smaller step the automation waits, or a slot would run twice. */
export function isAheadOfClock(timing: Timing, now: number): boolean {
  const { schedule } = timing;
  return handledUpTo(timing) - now > (schedule.kind === 'interval' ? schedule.hours * HOUR_MS : DAY_MS);
}

export function nextRunAt(automation: Automation, now: number): number | null {
  const slot = nextSlot(automation.schedule, Math.max(now, handledUpTo(automation)), automation.armedAt);
  return automation.enabled && Number.isFinite(slot) ? slot : null;
}
