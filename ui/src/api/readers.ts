// What the readers of the servers' records are built from. A reader never fails: it fills in what is missing, and converts
// numbers and flags that came as text.
import { isRecord, listOf, numberOf, recordOf, textOf } from '#contract/values.js';

export type Reader<T> = (value: unknown) => T;

export const integer: Reader<number> = value => numberOf(value) ?? 0;
export const flagOf: Reader<boolean> = value => value === true || value === 1 || value === '1';
export const textOrNull: Reader<string | null> = value => textOf(value) || null;

/** Text that people wrote: a title such as 2025 may arrive as a number. */
export const anyText: Reader<string> = value =>
  typeof value === 'number' || typeof value === 'boolean' ? String(value) : textOf(value);

/** A reader of a record, from the readers of its fields. */
export function record<T>(fields: { [Name in keyof T]: Reader<T[Name]> }): Reader<T> {
  const readers = Object.entries<Reader<unknown>>(fields);
  return value => {
    const given = recordOf(value);
    const read: Record<string, unknown> = {};
    for (const [name, reader] of readers) read[name] = reader(given[name]);
    return read as T;
  };
}

/** For a record that may be missing. */
export const orNull =
  <T>(reader: Reader<T>): Reader<T | null> =>
  value =>
    isRecord(value) ? reader(value) : null;

export const list =
  <T>(reader: Reader<T>): Reader<T[]> =>
  value =>
    listOf(value).map(reader);

/** Values by key. A server may send them as a list when the keys are 0, 1, 2, or when there are none. */
export const keyed =
  <T>(reader: Reader<T>): Reader<Record<string, T>> =>
  value => {
    const entries = Object.entries(Array.isArray(value) ? value : recordOf(value));
    return Object.fromEntries(entries.map(([key, entry]) => [key, reader(entry)]));
  };
