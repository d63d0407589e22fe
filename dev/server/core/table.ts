import { Refusal } from './refusal.js';

/** The records of one kind, by number. */
export class Table<T extends { id: number }> {
  readonly #rows = new Map<number, T>();
  #last = 0;

  /** An error calls a missing record by `name`: "Task not found." */
  constructor(
    readonly name: string,
    rows: readonly T[] = [],
  ) {
    for (const row of rows) this.put(row);
  }

  get size(): number {
    return this.#rows.size;
  }

  /** The number of the next record. No number is used twice. */
  get nextId(): number {
    return this.#last + 1;
  }

  put(row: T): T {
    this.#last = Math.max(this.#last, row.id);
    this.#rows.set(row.id, row);
    return row;
  }

  add(fields: Omit<T, 'id'>): T {
    return this.put({ ...fields, id: this.nextId } as T);
  }

  get(id: number | null | undefined): T | undefined {
    return id == null ? undefined : this.#rows.get(id);
  }

  /** The record, or an error with status 404. */
  need(id: number): T {
    const row = this.#rows.get(id);
    if (!row) throw new Refusal(404, `${this.name} not found.`);
    return row;
  }

  find(test: (row: T) => boolean): T | undefined {
    for (const row of this.#rows.values()) if (test(row)) return row;
    return undefined;
  }

  where(test: (row: T) => boolean): T[] {
    return [...this.#rows.values()].filter(test);
  }

  remove(id: number): void {
    this.#rows.delete(id);
  }

  removeWhere(test: (row: T) => boolean): void {
    for (const row of this.where(test)) this.remove(row.id);
  }

  [Symbol.iterator](): Iterator<T> {
    return this.#rows.values();
  }
}
