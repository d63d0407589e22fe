// The parts from which readers of the servers' records are built. A reader never fails: it fills in missing values, and converts
// numbers and flags that are sent as text.
import { isRecord, listOf, numberOf, recordOf, textOf } from '#contract/values.js';

export type Reader<T> = (value: unknown) => T;

export const integer: Reader<number> = value => numberOf(value) ?? 0;
export const flagOf: Reader<boolean> = value => value === true || value === 1 || value === '1';
export const textOrNull: Reader<string | null> = value => textOf(value) || null;

/** For text that people have written. A title such as "2025" may be sent as a number. */
export const anyText: Reader<string> = value =>
  typeof value === 'number' || typeof value === 'boolean' ? String(value) : textOf(value);

/** Builds a reader for a record from the readers of its fields. */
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

/** Reads values by key. If the keys are 0, 1, 2, or if there are none, a server may send a list. */
export const keyed =
  <T>(reader: Reader<T>): Reader<Record<string, T>> =>
  value => {
    const entries = Object.entries(Array.isArray(value) ? value : recordOf(value));
    return Object.fromEntries(entries.map(([key, entry]) => [key, reader(entry)]));
  };
