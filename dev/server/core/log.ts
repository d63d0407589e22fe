import type { IncomingHttpHeaders } from 'node:http';
import type { Id, Iso } from '../records.js';
import type { Clock } from './clock.js';
import type { Received } from './request.js';
import { fits, type Rule } from './rules.js';

/** One request, as a test reads it. */
export interface Logged {
  number: number;
  time: Iso;
  person: Id | null;
  method: string;
  path: string;
  /** As received, with the query. */
  address: string;
  query: [string, string][];
  /** Names in lower case, without `cookie` and `authorization`. */
  headers: IncomingHttpHeaders;
  /** The JSON or form body, or of an upload its field, name, type and size. */
  body: Record<string, unknown>;
}

export interface Counts {
  /** By method and path, such as "GET /scrum/api/backlog". */
  calls: Record<string, number>;
  /** The highest number of requests that were open at the same time. */
  mostOpen: number;
}

/** All requests in order. */
export class RequestLog {
  readonly #clock: Clock;
  #entries: Logged[] = [];
  /** The starts and ends of the requests, in order. */
  #moments: { entry: Logged; step: 1 | -1 }[] = [];
  #last = 0;

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  open({ method, path, address, query, headers, body, upload }: Received, person: Id | null): Logged {
    const { cookie: _cookie, authorization: _authorization, ...rest } = headers;
    const sent = upload ? { field: upload.field, name: upload.name, type: upload.type, size: upload.bytes.length } : body;
    this.#last += 1;
    const entry = {
      number: this.#last,
      time: this.#clock.iso(),
      person,
      method,
      path,
      address,
      query,
      headers: rest,
      body: sent,
    };
    this.#entries.push(entry);
    this.#moments.push({ entry, step: 1 });
    return entry;
  }

  close(entry: Logged): void {
    // If the log was cleared in between, the start is missing too.
    if (this.#entries.includes(entry)) this.#moments.push({ entry, step: -1 });
  }

  entries(): Logged[] {
    return [...this.#entries];
  }

  clear(): void {
    this.#entries = [];
    this.#moments = [];
  }

  counts(rule?: Rule): Counts {
    const calls: Record<string, number> = {};
    let open = 0;
    let mostOpen = 0;
    for (const { entry, step } of this.#moments) {
      if (rule && !fits(rule, entry)) continue;
      open += step;
      mostOpen = Math.max(mostOpen, open);
      const name = `${entry.method} ${entry.path}`;
      if (step === 1) calls[name] = (calls[name] ?? 0) + 1;
    }
    return { calls, mostOpen };
  }
}
