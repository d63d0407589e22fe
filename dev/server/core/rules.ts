import { failure, json, redirect, Reply } from './reply.js';

/** The calls that a test wants to change. */
export interface Rule {
  method?: string;
  /** `*` matches one segment, and `**` at the end all that follow. */
  path: string;
  /** Values that must be among the query's, such as `{ project_id: 11 }`. */
  query?: Record<string, unknown>;
  /** How often the rule applies; always, when missing. */
  times?: number;
  /** The call takes effect at once. Only its answer fails or comes late, and may then be out of date. */
  after?: boolean;
}

export type Delay = number | Promise<unknown>;

export type Failure =
  | 'drop'
  | 'cut'
  | 'hang'
  | 'login'
  | { redirect: string }
  | { status: number; error?: string | { message: string }; action?: string; text?: string };

interface Asked {
  method: string;
  path: string;
  query: [string, string][];
}

interface Standing<T> {
  rule: Rule;
  left: number;
  effect: T;
}

/** The delays and failures that a test has set. The newest rule that matches applies. */
export class Rules {
  #delays: Standing<Delay>[] = [];
  #answers: Standing<Reply>[] = [];

  delay(rule: Rule, time: Delay): void {
    this.#delays.unshift(standing(rule, time));
  }

  fail(rule: Rule, how: Failure): void {
    this.#answers.unshift(standing(rule, failureReply(how)));
  }

  reply(rule: Rule, status: number, value: unknown): void {
    this.#answers.unshift(standing(rule, json(status, value)));
  }

  clear(): void {
    this.#delays = [];
    this.#answers = [];
  }

  delayOf(call: Asked): { time: Delay; after: boolean } | null {
    const found = takeStanding(this.#delays, call);
    return found && { time: found.effect, after: found.rule.after ?? false };
  }

  answerOf(call: Asked): { reply: Reply; after: boolean } | null {
    const found = takeStanding(this.#answers, call);
    return found && { reply: found.effect, after: found.rule.after ?? false };
  }
}

const standing = <T>(rule: Rule, effect: T): Standing<T> => ({ rule, left: rule.times ?? Infinity, effect });

function takeStanding<T>(list: Standing<T>[], call: Asked): Standing<T> | null {
  const found = list.find(({ rule, left }) => left > 0 && fits(rule, call));
  if (found) found.left -= 1;
  return found ?? null;
}

export function fits(rule: Rule, call: Asked): boolean {
  if (rule.method && rule.method.toUpperCase() !== call.method) return false;
  const wanted = Object.entries(rule.query ?? {});
  if (!wanted.every(([name, value]) => call.query.some(pair => pair[0] === name && pair[1] === String(value)))) return false;
  const source = rule.path
    .replaceAll(/[.+?^${}()|[\]\\]/g, '\\$&')
    .replaceAll(/\*\*$|\*/g, stars => (stars === '**' ? '.*' : '[^/]+'));
  return new RegExp(`^${source}$`).test(call.path);
}

function failureReply(how: Failure): Reply {
  if (how === 'login') return redirect('/login');
  if (how === 'cut') return new Reply(200, { 'content-type': 'application/json' }, '{"success": true, "data": null}', 'cut');
  if (how === 'drop' || how === 'hang') return new Reply(200, {}, '', how);
  if ('redirect' in how) return redirect(how.redirect);
  if (how.error !== undefined) return failure(how.status, how.error, how.action);
  return new Reply(how.status, { 'content-type': 'text/html; charset=utf-8' }, how.text ?? '');
}
