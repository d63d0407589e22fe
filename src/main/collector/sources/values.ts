// Reads values from the tools' files. The server would refuse a batch with an absurd value, and it would be sent again for ever.
import { numberOf } from '../../../contract/values.js';

export type JsonRecord = Record<string, unknown>;

const YEAR_10000 = Date.UTC(10_000, 0);

/** A number of tokens; 0 for anything that cannot be one. */
export function countOf(value: unknown): number {
  const count = Math.round(numberOf(value) ?? 0);
  return count > 0 && Number.isSafeInteger(count) ? count : 0;
}

/** Converts milliseconds since 1970 or an ISO date; null for anything else. */
export function timeOf(value: unknown): number | null {
  const time = typeof value === 'string' ? Date.parse(value) : Math.round(numberOf(value) ?? 0);
  return time > 0 && time < YEAR_10000 ? time : null;
}

/** The file may contain the version as a number. */
export const versionOf = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : '';
