import type { Day, Id, Iso } from '../records.js';
import { Refusal } from './refusal.js';

type Fields = Record<string, unknown>;

/**
 * What a caller sent: the fields of a JSON or form body, or the query. Each method reads one field and refuses a value of the
 * wrong type. So routes get only valid values, and a client learns at once of a wrong spelling.
 */
export class Input {
  readonly #fields: Fields;
  /** A query has only text. Only there, "7" is read as the number 7. */
  readonly #allText: boolean;

  constructor(fields: Fields, allText = false) {
    this.#fields = fields;
    this.#allText = allText;
  }

  /** The field was sent, and is not null. */
  has(name: string): boolean {
    return this.raw(name) != null;
  }

  raw(name: string): unknown {
    return Object.hasOwn(this.#fields, name) ? this.#fields[name] : undefined;
  }

  /** Any text; "" when missing. */
  text(name: string, max = Infinity): string {
    const value = this.raw(name) ?? '';
    if (typeof value !== 'string') throw wrong(name, 'text');
    // A server counts an emoji as one character.
    if (value.length > max && [...value].length > max) throw new Refusal(400, `${name} must have at most ${max} characters.`);
    return value;
  }

  /** Any text, but the field must be sent: "" may mean "clear it", a forgotten or misspelt name never does. */
  sent(name: string, max = Infinity): string {
    if (!this.has(name)) throw new Refusal(400, `${name} is missing.`);
    return this.text(name, max);
  }

  /** A text that is not blank. */
  line(name: string, max = Infinity): string {
    const value = this.text(name, max);
    if (!value.trim()) throw new Refusal(400, `${name} must not be empty.`);
    return value;
  }

  number(name: string): number {
    const value = this.#number(this.raw(name));
    if (value === null) throw wrong(name, 'a number');
    return value;
  }

  /** A whole number of 0 or more. */
  whole(name: string): number {
    const value = this.number(name);
    if (!Number.isInteger(value) || value < 0) throw wrong(name, 'a whole number of 0 or more');
    return value;
  }

  /** The number of a record. */
  id(name: string): Id {
    const value = this.whole(name);
    if (value === 0) throw wrong(name, 'the number of a record');
    return value;
  }

  /** The number of a record, or null for the one value that means "none" in this call. */
  idOr(none: 0 | null, name: string): Id | null {
    if (this.raw(name) === none) return null;
    return this.id(name);
  }

  /** The number of a record; null when missing, null or 0. */
  optionalId(name: string): Id | null {
    return this.has(name) ? this.whole(name) || null : null;
  }

  /** true or false, in a query also 1 or 0; false when missing. */
  flag(name: string): boolean {
    const value = this.raw(name) ?? false;
    if (typeof value === 'boolean') return value;
    if (this.#allText && ['0', '1', 'true', 'false'].includes(String(value))) return value === '1' || value === 'true';
    throw wrong(name, 'true or false');
  }

  /** One value of a list. */
  one<const T extends string | number>(name: string, allowed: readonly T[]): T {
    const value = this.raw(name);
    const found = allowed.find(item => item === value || (this.#allText && String(item) === value));
    if (found === undefined) throw wrong(name, `one of ${allowed.join(', ')}`);
    return found;
  }

  /** A date; null when missing or "". */
  day(name: string): Day | null {
    const value = this.text(name);
    if (value === '') return null;
    const time = /^\d{4}-\d\d-\d\d$/.test(value) ? Date.parse(`${value}T00:00:00Z`) : NaN;
    // Otherwise the 30th of February would be read as a day in March.
    if (Number.isNaN(time) || new Date(time).toISOString().slice(0, 10) !== value) throw wrong(name, 'a date such as 2026-05-10');
    return value;
  }

  /** A point in time; null when missing. */
  time(name: string): Iso | null {
    const value = this.text(name);
    if (value === '') return null;
    if (!/^\d{4}-\d\d-\d\dT[\d:.]+Z$/.test(value) || Number.isNaN(Date.parse(value))) {
      throw wrong(name, 'a time such as 2026-05-10T08:30:00.000Z');
    }
    return value;
  }

  /** A list of numbers, empty when missing. In a query a single plain value is a list of one. */
  numbers(name: string): number[] {
    return this.#list(name).map(item => this.#number(item) ?? fail(wrong(name, 'a list of numbers')));
  }

  texts(name: string): string[] {
    return this.#list(name).map(item => (typeof item === 'string' ? item : fail(wrong(name, 'a list of texts'))));
  }

  /** Several ids in one value, separated by commas. */
  joinedIds(name: string, max: number): Id[] {
    const parts = this.joined(name);
    if (parts.length > max) throw new Refusal(400, `${name} must name at most ${max}.`);
    return parts.map(part => (/^[1-9]\d{0,14}$/.test(part) ? Number(part) : fail(wrong(name, 'numbers joined by commas'))));
  }

  /** The parts of one value, separated by commas. */
  joined(name: string): string[] {
    return this.line(name).split(',');
  }

  /** A list of records, each to be read like this one. */
  records(name: string): Input[] {
    return this.#list(name).map(item => (isFields(item) ? new Input(item) : fail(wrong(name, 'a list of records'))));
  }

  /** The values of `name[key]` in a query. */
  keyed(name: string): Input {
    const value = this.raw(name) ?? {};
    if (!isFields(value)) throw wrong(name, `named as in ${name}[key]`);
    return new Input(value, this.#allText);
  }

  #list(name: string): unknown[] {
    const value = this.raw(name) ?? [];
    if (Array.isArray(value)) return value;
    if (this.#allText) return [value];
    throw wrong(name, 'a list');
  }

  #number(value: unknown): number | null {
    if (typeof value === 'number' && Number.isFinite(value)) return value;
    return this.#allText && typeof value === 'string' && /^-?\d{1,15}(\.\d+)?$/.test(value) ? Number(value) : null;
  }
}

export const isFields = (value: unknown): value is Fields => typeof value === 'object' && value !== null && !Array.isArray(value);

const wrong = (name: string, kind: string) => new Refusal(400, `${name} must be ${kind}.`);

function fail(refusal: Refusal): never {
  throw refusal;
}

/** A query as fields: `a[]` once or more is the list a, `a[key]` the entry `key` of a. */
export function queryInput(pairs: Iterable<readonly [string, string]>): Input {
  const fields = Object.create(null) as Fields;
  for (const [name, value] of pairs) {
    const [, base, key] = /^([^[]+)\[([^\]]*)\]$/.exec(name) ?? [];
    if (base === undefined || key === undefined) {
      fields[name] = value;
    } else if (key === '') {
      const before = fields[base];
      fields[base] = Array.isArray(before) ? [...before, value] : [value];
    } else {
      const before = fields[base];
      fields[base] = Object.assign(Object.create(null), isFields(before) ? before : {}, { [key]: value });
    }
  }
  return new Input(fields, true);
}
