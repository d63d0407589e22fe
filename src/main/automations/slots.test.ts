/*
 * Pins the slot arithmetic to one time zone with clock changes. One table walks a schedule from
 * slot to slot; the other checks which cause a late check yields. Times without an offset are
 * local, so they are read in the same zone as the schedules.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AutomationSchedule } from '../../contract/automations.js';
import { causeOf, dueSlots, nextSlot } from './slots.js';

// Without a fixed zone, the local times and the days of 23 or 25 hours would depend on the
// machine.
beforeEach(() => void vi.stubEnv('TZ', 'Europe/Berlin'));
afterEach(() => void vi.unstubAllEnvs());

const daily = (time: string): AutomationSchedule => ({ kind: 'daily', time });
const at = Date.parse;

test.each<[string, AutomationSchedule, string, string[]]>([
  ['the same day', daily('09:00'), '2026-01-05T08:00', ['2026-01-05T09:00', '2026-01-06T09:00']],
  ['a weekend', { kind: 'weekdays', time: '09:00' }, '2026-01-09T09:00', ['2026-01-12T09:00']],
  ['a day of 23 hours', daily('09:00'), '2026-03-28T08:00', ['2026-03-28T09:00+01:00', '2026-03-29T09:00+02:00']],
  ['an hour that is left out', daily('02:30'), '2026-03-28T12:00', ['2026-03-29T03:30+02:00', '2026-03-30T02:30+02:00']],
  ['an hour that comes twice', daily('02:30'), '2026-10-24T12:00', ['2026-10-25T02:30+02:00', '2026-10-26T02:30+01:00']],
  ['an interval on that day', { kind: 'interval', hours: 4 }, '2026-10-25T00:17', ['2026-10-25T03:17', '2026-10-25T07:17']],
])('slots over %s', (_, schedule, armedAt, slots) => {
  // Each slot is searched from the one before, with the same anchor. Four hours after 00:17 the
  // clock shows 03:17, because one hour comes twice.
  const found = [armedAt, ...slots.slice(0, -1)].map(after => nextSlot(schedule, at(after), at(armedAt)));
  expect(found).toEqual(slots.map(slot => at(slot)));
});

test.each([
  ['2026-01-05T09:04', 'schedule', '2026-01-05T09:00', null],
  ['2026-01-05T09:06', 'catchup', '2026-01-05T09:00', 'Missed 1 scheduled run'],
  ['2026-01-08T08:00', 'catchup', '2026-01-07T09:00', 'Missed 3 scheduled runs'],
  ['2029-06-01T10:00', 'catchup', '2029-06-01T09:00', 'Missed many scheduled runs'],
])('a check on %s starts one run, as %s', (now, trigger, slot, missed) => {
  // By 8 January at 08:00 the slots of the 5th, 6th and 7th are due, hence 3.
  const due = dueSlots({ schedule: daily('09:00'), armedAt: at('2026-01-05T08:00'), lastSlotAt: null }, at(now));
  const note = missed && `${missed} while the app was closed; ran once to catch up.`;
  expect(causeOf(due!, at(now))).toEqual({ trigger, slotAt: at(slot), note });
});
