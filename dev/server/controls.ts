import type { Clock } from './core/clock.js';
import type { Counts, Logged, RequestLog } from './core/log.js';
import type { Delay, Failure, Rule, Rules } from './core/rules.js';
import type { Sessions } from './core/sessions.js';
import { growers, type Growth } from './grow.js';
import type { Id, Iso } from './records.js';
import type { World } from './world.js';

/** How a test controls a running server: with functions in the same process, or with POST /_test/<name>. */
export interface Controls {
  /**
   * The call is answered after some milliseconds or when a promise is fulfilled, while other calls go on. With `after`, the
   * answer has the state of when the call came.
   */
  delay(rule: Rule, time: Delay): void;
  fail(rule: Rule, how: Failure): void;
  /** Replaces the normal answer. */
  reply(rule: Rule, status: number, json: unknown): void;
  /** Writes to these tasks fail with this error. */
  refuse(taskIds: Id[], error: string): void;
  /** Ends all delays and failures. The data stays. */
  clearRules(): void;
  /** All requests since the start or the last clearLog, in order. */
  log(): Logged[];
  clearLog(): void;
  counts(rule?: Rule): Counts;
  clock(change: { set?: Iso; advance?: number; freeze?: boolean }): void;
  /** The next call of each session is redirected to /login. */
  endSessions(): void;
  /** The next call with a device token gets 401. */
  revokeTokens(): void;
  /** Adds made-up records until there are that many. */
  grow(what: Growth, size: number): void;
  /** Start data, no rules, an empty log and the real time. Everybody stays signed in. */
  reset(): void;
}

interface Parts {
  clock: Clock;
  log: RequestLog;
  rules: Rules;
  sessions: Sessions;
  world: () => World;
  restart: () => void;
}

export const createControls = ({ clock, log, rules, sessions, world, restart }: Parts): Controls => ({
  delay: (rule, time) => rules.delay(rule, time),
  fail: (rule, how) => rules.fail(rule, how),
  reply: (rule, status, json) => rules.reply(rule, status, json),
  refuse(taskIds, error) {
    for (const id of taskIds) world().refusals.set(id, error);
  },
  clearRules: () => rules.clear(),
  log: () => log.entries(),
  clearLog: () => log.clear(),
  counts: rule => log.counts(rule),
  clock({ set, advance, freeze }) {
    // A stopped clock is set exactly.
    if (freeze !== undefined) clock.freeze(freeze);
    if (set !== undefined) clock.set(set);
    if (advance !== undefined) clock.advance(advance);
  },
  endSessions: () => sessions.endAll(),
  revokeTokens: () => sessions.revokeDevices(),
  grow: (what, size) => growers[what](world(), size, clock),
  reset() {
    clock.reset();
    rules.clear();
    log.clear();
    restart();
  },
});
