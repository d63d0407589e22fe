import type { Day, Iso, Stamp } from '../records.js';

const DAY_MS = 86_400_000;

/** The time for timestamps, overdue tasks and periods of days. A test may set, move or stop it. */
export class Clock {
  #shift = 0;
  #stopped: number | null = null;
  readonly #real: () => number;

  constructor(real: () => number = Date.now) {
    this.#real = real;
  }

  now(): number {
    return this.#stopped ?? this.#real() + this.#shift;
  }

  set(time: Iso | number): void {
    const wanted = new Date(time).getTime();
    if (Number.isNaN(wanted)) throw new Error(`Not a time: ${time}`);
    this.advance(wanted - this.now());
  }

  advance(ms: number): void {
    if (this.#stopped === null) this.#shift += ms;
    else this.#stopped += ms;
  }

  freeze(on = true): void {
    const now = this.now();
    this.#stopped = on ? now : null;
    this.#shift = now - this.#real();
  }

  reset(): void {
    this.#shift = 0;
    this.#stopped = null;
  }

  /** The time in that many days, which may be a fraction. */
  iso(days = 0): Iso {
    return isoOf(this.now() + days * DAY_MS);
  }

  /** The day that is so many days from now. */
  day(days = 0): Day {
    const date = new Date(this.now());
    // By calendar days and not by 24 hours: a day has 23 or 25 when the clocks change.
    date.setDate(date.getDate() + days);
    return dayOf(date.getTime());
  }
}

export const isoOf = (time: number): Iso => new Date(time).toISOString();

export const stampOf = (time: Iso): Stamp => time.slice(0, 19).replace('T', ' ');

/** The day in this computer's time zone, so that "due today" is right on the user's screen. */
export function dayOf(time: number): Day {
  const date = new Date(time);
  const two = (value: number) => String(value).padStart(2, '0');
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}
