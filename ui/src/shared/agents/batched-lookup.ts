// Hundreds of rows ask for the same kind of fact at once. Requests made within a moment, by any screen, are sent as one batch.
import { useEffect, useMemo, useSyncExternalStore } from 'react';

const AGENT_LOOKUP_DELAY_MS = 50;
/** The server takes no more ids at once. */
const AGENT_LOOKUP_BATCH_SIZE = 200;
const AGENT_LOOKUP_RETRY_MS = 30_000;

export class BatchedLookup<Entry> {
  private readonly entries = new Map<number, Entry>();
  private readonly failedAt = new Map<number, number>();
  private readonly pending = new Set<number>();
  private readonly listeners = new Set<() => void>();
  private timer: ReturnType<typeof setTimeout> | null = null;
  private forgotten = 0;
  private version = 0;

  constructor(
    /** Resolves to what was found, by id. */
    private readonly fetch: (ids: readonly number[]) => Promise<(id: number) => Entry>,
    /** False for a stale entry, which is fetched again and stays in use until then. */
    private readonly isCurrent: (entry: Entry) => boolean,
  ) {}

  get = (id: number): Entry | undefined => this.entries.get(id);
  getVersion = (): number => this.version;
  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    window.addEventListener('focus', this.askForFailed); // the same function is added only once
    return () => void this.listeners.delete(listener);
  };

  ask(ids: readonly number[]): void {
    const now = Date.now();
    for (const id of ids) {
      const entry = this.entries.get(id);
      if (entry !== undefined && this.isCurrent(entry)) continue;
      if (now - (this.failedAt.get(id) ?? -Infinity) >= AGENT_LOOKUP_RETRY_MS) this.pending.add(id);
    }
    if (this.pending.size === 0 || this.timer) return;
    this.timer = setTimeout(() => void this.flush(), AGENT_LOOKUP_DELAY_MS);
  }

  /** Marks all entries as stale, so that the screens that show them fetch them again. */
  forget(): void {
    this.forgotten++;
    this.entries.clear();
    this.failedAt.clear();
    this.tell();
  }

  set(id: number, entry: Entry): void {
    this.entries.set(id, entry);
    this.tell();
  }

  private async flush(): Promise<void> {
    this.timer = null;
    const ids = [...this.pending];
    this.pending.clear();
    const round = this.forgotten;
    for (let start = 0; start < ids.length; start += AGENT_LOOKUP_BATCH_SIZE) {
      const slice = ids.slice(start, start + AGENT_LOOKUP_BATCH_SIZE);
      const found = await this.fetch(slice).catch(() => null);
      if (round !== this.forgotten) return; // the answer may predate the change
      const now = Date.now();
      for (const id of slice) {
        if (found) {
          this.entries.set(id, found(id));
          this.failedAt.delete(id);
        } else {
          this.failedAt.set(id, now);
        }
      }
    }
    this.tell();
  }

  /** When the user comes back, the screens ask again for what the server has failed to tell. */
  private readonly askForFailed = (): void => {
    if (this.failedAt.size > 0) this.tell();
  };

  private tell(): void {
    this.version++;
    for (const listener of this.listeners) listener();
  }
}

/** What is known about each id; asks for what is not. */
export function useLookup<Entry, Shown>(
  lookup: BatchedLookup<Entry>,
  ids: readonly number[],
  read: (entry: Entry | undefined) => Shown,
): ReadonlyMap<number, Shown> {
  const version = useSyncExternalStore(lookup.subscribe, lookup.getVersion);
  const key = ids.join(',');
  // A list with the same ids is the same list.
  // oxlint-disable-next-line react/exhaustive-deps
  useEffect(() => lookup.ask(ids), [lookup, key, version]);
  // oxlint-disable-next-line react/exhaustive-deps, react/memo-dependencies
  return useMemo(() => new Map(ids.map(id => [id, read(lookup.get(id))])), [lookup, key, version, read]);
}
