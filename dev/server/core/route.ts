import type { Account } from '../data/people.js';
import type { World } from '../world.js';
import type { Clock } from './clock.js';
import type { Input } from './input.js';
import { decoded, type Received, type Upload } from './request.js';
import type { Sessions } from './sessions.js';

/** What a route knows about every call. */
export interface Visit {
  query: Input;
  body: Input;
  upload: Upload | null;
  world: World;
  clock: Clock;
  sessions: Sessions;
  request: Received;
}

/** A call of somebody who is signed in. */
export interface Call extends Visit {
  person: Account;
}

/**
 * A route returns the content of `data`, or the fields beside `success`; nothing means an answer without content. It throws a
 * Refusal to refuse the call, and returns a Reply for anything that is not JSON.
 */
type Handler<Ids> = (call: Call & { ids: Ids }) => unknown;

/** One line of a family's table. */
export interface Route {
  method: string;
  path: string;
  handle: Handler<never>;
}

/** Calls that belong together. Their answers have the same form, and their callers sign in the same way. */
export interface Family {
  /** `data`: {success, data}; `flat`: {success, ...fields}. */
  answers: 'data' | 'flat';
  /** Missing: both servers. */
  on?: 'desktop';
  /** `device`: a device token instead of a session. `anyone`: no sign-in; these routes take a Visit. */
  caller?: 'device' | 'anyone';
  routes: Route[];
}

type IdsOf<Segment extends string> = Segment extends `#${infer Name}`
  ? Record<Name, number>
  : Segment extends `:${infer Name}`
    ? Record<Name, string>
    : unknown;
type Ids<Path extends string> = Path extends `${infer Head}/${infer Rest}` ? IdsOf<Head> & Ids<Rest> : IdsOf<Path>;

/** In a path, `#name` is a number and `:name` any other segment; the handler finds both in `ids`. */
const route =
  (method: string) =>
  <Path extends string>(path: Path, handle: Handler<Ids<Path>>): Route => ({ method, path, handle });

export const get = route('GET');
export const post = route('POST');
export const put = route('PUT');
export const patch = route('PATCH');
export const del = route('DELETE');

type Found = { family: Family; handle: Handler<unknown>; ids: Record<string, string | number> };

/** Finds the route of a call. The first one that matches applies. */
export function createRouter(families: Family[]): (method: string, path: string) => Found | null {
  const table = families.flatMap(family =>
    family.routes.map(({ method, path, handle }) => ({ family, method, handle: handle as Handler<unknown>, ...compile(path) })),
  );
  return (method, path) => {
    for (const { family, handle, pattern, names, ...line } of table) {
      const match = line.method === method ? pattern.exec(path) : null;
      if (!match) continue;
      const ids = names.map(({ name, numeric }, at) => [name, numeric ? Number(match[at + 1]) : decoded(match[at + 1] ?? '')]);
      return { family, handle, ids: Object.fromEntries(ids) };
    }
    return null;
  };
}

function compile(path: string) {
  const names: { name: string; numeric: boolean }[] = [];
  const source = path.replaceAll(/([#:])(\w+)|[.+]/g, (all, mark: string | undefined, name: string) => {
    if (!mark) return `\\${all}`;
    names.push({ name, numeric: mark === '#' });
    return mark === '#' ? '(\\d{1,15})' : '([^/]+)';
  });
  return { pattern: new RegExp(`^${source}$`), names };
}
