import { createHash, randomBytes } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';
import type { Id } from '../records.js';
import type { Clock } from './clock.js';
import { decoded } from './request.js';

const SESSION_COOKIE = 'qvsession';
const CSRF_COOKIE = 'csrfToken';
const CODE_LIFE_MS = 10 * 60_000;

const secret = () => randomBytes(18).toString('hex');

/** Who is signed in: sessions by cookie, devices by token, and the one-time codes of the browser sign-in. */
export class Sessions {
  readonly #sessions = new Map<string, Id>();
  readonly #tokens = new Map<string, Id>();
  readonly #codes = new Map<string, { challenge: string; person: Id; until: number }>();
  readonly #clock: Clock;

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  /** Starts a session and returns its cookies. */
  start(person: Id): string[] {
    const session = secret();
    this.#sessions.set(session, person);
    return [
      `${SESSION_COOKIE}=${session}; Path=/; HttpOnly; SameSite=Lax`,
      // The escapes are there on purpose: clients must decode the value before they send it back.
      `${CSRF_COOKIE}=${secret()}%2F${secret().slice(0, 8)}%3D; Path=/; SameSite=Lax`,
    ];
  }

  person(headers: IncomingHttpHeaders): Id | null {
    return this.#sessions.get(cookie(headers, SESSION_COOKIE) ?? '') ?? null;
  }

  end(headers: IncomingHttpHeaders): void {
    this.#sessions.delete(cookie(headers, SESSION_COOKIE) ?? '');
  }

  endAll(): void {
    this.#sessions.clear();
  }

  /** Whether a write comes from a page that can read its own cookies. A caller without the cookie is accepted. */
  csrfHolds(headers: IncomingHttpHeaders): boolean {
    const stored = cookie(headers, CSRF_COOKIE);
    return stored === null || headers['x-csrf-token'] === decoded(stored);
  }

  addDevice(person: Id): string {
    const token = secret();
    this.#tokens.set(token, person);
    return token;
  }

  device(headers: IncomingHttpHeaders): Id | null {
    const [, token] = /^Bearer (\S+)$/i.exec(headers.authorization ?? '') ?? [];
    return this.#tokens.get(token ?? '') ?? null;
  }

  revokeDevices(): void {
    this.#tokens.clear();
  }

  addCode(person: Id, challenge: string): string {
    const code = secret();
    this.#codes.set(code, { challenge, person, until: this.#clock.now() + CODE_LIFE_MS });
    return code;
  }

  /** Returns whose code it is. Any try uses the code up, whether it is right or wrong. */
  takeCode(code: string, verifier: string): Id | null {
    const entry = this.#codes.get(code);
    this.#codes.delete(code);
    if (!entry || this.#clock.now() > entry.until || !/^[\w.~-]{43,128}$/.test(verifier)) return null;
    return createHash('sha256').update(verifier).digest('base64url') === entry.challenge ? entry.person : null;
  }
}

function cookie(headers: IncomingHttpHeaders, name: string): string | null {
  const pair = (headers.cookie ?? '').split(/; */).find(item => item.startsWith(`${name}=`));
  return pair === undefined ? null : pair.slice(name.length + 1);
}
