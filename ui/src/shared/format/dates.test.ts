import { afterAll, describe, expect, test } from 'vitest';
import { formatDate } from '../../kit/dates.js';
import { daysBetween, formatDueDate, isPast, localDay, parseServerTime, today } from './dates.js';

const zone = process.env['TZ'];
afterAll(() => {
  if (zone === undefined) delete process.env['TZ'];
  else process.env['TZ'] = zone;
});

// A zone behind UTC, one ahead of it, and one where the clocks change at midnight.
describe.each(['America/New_York', 'Pacific/Auckland', 'America/Santiago'])('in %s', where => {
  test('a due date is the day that it names, and overdue only from the next day on', () => {
    process.env['TZ'] = where;
    const at = (day: number, hour: number, minute = 0) => new Date(2026, 4, day, hour, minute).getTime();
    for (const due of ['2026-05-10', '2026-05-10 00:00:00', '2026-05-10T23:30:00Z']) {
      expect(formatDueDate(due)).toMatch(/^May 10/);
      expect(formatDate(localDay(due)!)).toBe('May 10, 2026'); // it was first used in another zone
      expect([isPast(due, at(10, 0)), isPast(due, at(10, 23, 59)), isPast(due, at(11, 0))]).toEqual([false, false, true]);
    }
  });

  test('days are counted correctly when the clocks change', () => {
    process.env['TZ'] = where;
    for (const [from, to] of [
      ['2026-03-01', '2026-04-30'],
      ['2026-08-30', '2026-11-10'],
    ] as const)
      expect(daysBetween(localDay(from)!, localDay(to)!)).toBe((Date.parse(to) - Date.parse(from)) / 86_400_000);
    expect(today(new Date(2026, 8, 6, 12).getTime())).toEqual(localDay('2026-09-06'));
  });
});

test('a text that is no date is shown as it is, and never overdue', () => {
  expect(['', null, 'soon', '2026-02-31'].map(formatDueDate)).toEqual(['', '', 'soon', '2026-02-31']);
  expect([null, 'soon', '2026-02-31'].map(value => isPast(value, Date.now()))).toEqual([false, false, false]);
});

test("a server's time without a zone is UTC", () => {
  const noon = Date.UTC(2026, 4, 10, 12);
  const times = ['2026-05-10 12:00:00', '2026-05-10T12:00:00Z', '2026-05-10T14:00:00+02:00', 'soon', null];
  expect(times.map(parseServerTime)).toEqual([noon, noon, noon, null, null]);
});
