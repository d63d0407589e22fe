// Reading values from the tools' files. One absurd value must not make the server refuse a batch, for it would be sent forever.
import { numberOf } from '../../../contract/values.js';

export type JsonRecord = Record<string, unknown>;

const YEAR_10000 = Date.UTC(10_000, 0);

/** A number of tokens; 0 for anything that cannot be one. */
export function countOf(value: unknown): number {
  const count = Math.round(numberOf(value) ?? 0);
  return count > 0 && Number.isSafeInteger(count) ? count : 0;
}

/** Milliseconds since 1970, from such a number or from ISO text; null for anything else. */
export function timeOf(value: unknown): number | null {
  const time = typeof value === 'string' ? Date.parse(value) : Math.round(numberOf(value) ?? 0);
  return time > 0 && time < YEAR_10000 ? time : null;
}

/** A version may have been written as a number. */
export const versionOf = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : '';
