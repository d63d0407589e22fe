// Hundreds of rows need the same kind of data at once. Requests made within a moment, by any screen, are sent as one batch.
import { useEffect, useMemo, useSyncExternalStore } from 'react';
import { ageOf } from '../../api/age.js';
import { isSameJson } from '../../api/answer.js';
import { useRenewal } from '../../api/renewal.js';

const AGENT_LOOKUP_DELAY_MS = 50;
/** The server accepts no more ids at once. */
const AGENT_LOOKUP_BATCH_SIZE = 200;
const AGENT_LOOKUP_RETRY_MS = 30_000;

/** For an entry that is out of date, whatever its age. */
const LONG_AGO = -Infinity;

interface Known<Entry> {
  entry: Entry;
  /** When the server sent it, in milliseconds since 1970. */
  at: number;
}

/** Looks up entries by id. An entry stays in use until the server has sent a newer one. */
export class BatchedLookup<Entry> {
  private readonly known = new Map<number, Known<Entry>>();
  private readonly failedAt = new Map<number, number>();
  private readonly pending = new Set<number>();
  /** The ids that are being asked for. It is replaced by a new set when the answers are no longer valid. */
  private underWay = new Set<number>();
  private readonly listeners = new Set<() => void>();
  private timer: ReturnType<typeof setTimeout> | null = null;
  private version = 0;

  constructor(
    /** Resolves to what was found, by id. */
    private readonly fetch: (ids: readonly number[]) => Promise<(id: number) => Entry>,
    /** For how many milliseconds an entry counts as fresh. */
    private readonly freshFor: number,
  ) {}

  get = (id: number): Entry | undefined => this.known.get(id)?.entry;
  getVersion = (): number => this.version;
  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  /** Asks for what is unknown or out of date. */
  ask(ids: readonly number[], maxAge = Infinity): void {
    for (const id of ids) {
      const isKnown = ageOf(this.known.get(id)?.at ?? LONG_AGO) < maxAge;
      const hasJustFailed = ageOf(this.failedAt.get(id) ?? LONG_AGO) < AGENT_LOOKUP_RETRY_MS;
      if (!isKnown && !hasJustFailed && !this.underWay.has(id)) this.pending.add(id);
    }
    if (this.pending.size === 0 || this.timer) return;
    this.timer = setTimeout(() => void this.flush(), AGENT_LOOKUP_DELAY_MS);
  }

  /** Also asks again for entries that others may have changed. */
  renew(ids: readonly number[]): void {
    this.ask(ids, this.freshFor);
  }

  /** Something has changed, so the screens ask again for all that they show. */
  outdate(): void {
    this.underWay = new Set();
    this.failedAt.clear();
    for (const known of this.known.values()) known.at = LONG_AGO;
    this.notifyListeners();
  }

  /** For what is known before the server has sent the whole entry. */
  set(id: number, entry: Entry): void {
    this.known.set(id, { entry, at: LONG_AGO });
    this.notifyListeners();
  }

  private async flush(): Promise<void> {
    this.timer = null;
    const ids = [...this.pending];
    this.pending.clear();
    const { underWay } = this;
    for (const id of ids) underWay.add(id);
    let isNews = false;
    for (let start = 0; start < ids.length; start += AGENT_LOOKUP_BATCH_SIZE) {
      const slice = ids.slice(start, start + AGENT_LOOKUP_BATCH_SIZE);
      const found = await this.fetch(slice).catch(() => null);
      if (underWay !== this.underWay) return; // the answer may be from before the change
      const at = Date.now();
      for (const id of slice) {
        underWay.delete(id);
        if (!found) {
          this.failedAt.set(id, at);
          continue;
        }
        const entry = found(id);
        isNews ||= !isSameJson(entry, this.get(id));
        this.known.set(id, { entry, at });
        this.failedAt.delete(id);
      }
    }
    if (isNews) this.notifyListeners();
  }

  private notifyListeners(): void {
    this.version++;
    for (const listener of this.listeners) listener();
  }
}

/** The lookup itself knows the age of each entry. */
const ASKED = { current: { at: 0, changes: 0 } };

/** What is known about each id. Asks for the rest, and again when the user comes back. */
export function useLookup<Entry, Shown>(
  lookup: BatchedLookup<Entry>,
  ids: readonly number[],
  read: (entry: Entry | undefined) => Shown,
): ReadonlyMap<number, Shown> {
  const version = useSyncExternalStore(lookup.subscribe, lookup.getVersion);
  const key = ids.join(',');
  // A new list with the same ids changes nothing.
  // oxlint-disable-next-line react/exhaustive-deps
  useEffect(() => lookup.ask(ids), [lookup, key, version]);
  useRenewal({ asked: ASKED, renew: () => lookup.renew(ids) });
  // oxlint-disable-next-line react/exhaustive-deps, react/memo-dependencies
  return useMemo(() => new Map(ids.map(id => [id, read(lookup.get(id))])), [lookup, key, version, read]);
}
