import type { Kind } from '../data/kind.js';
import { families } from '../families/index.js';
import type { World } from '../world.js';
import type { Clock } from './clock.js';
import { Input, queryInput } from './input.js';
import { Refusal } from './refusal.js';
import { failure, json, redirect, Reply } from './reply.js';
import type { Received } from './request.js';
import { createRouter, type Call, type Family } from './route.js';
import type { Sessions } from './sessions.js';

interface Parts {
  clock: Clock;
  sessions: Sessions;
  world: () => World;
}

/** Answers any request in the normal way: finds its route, checks the caller, runs it and wraps what it returns. */
export function createAnswer(kind: Kind, { clock, sessions, world }: Parts): (request: Received) => Promise<Reply> {
  const route = createRouter(families.filter(family => !family.on || family.on === kind));

  /** The caller: a person, null where no sign-in is needed, or the answer for a caller who is refused. */
  function caller({ caller: kindOfCaller }: Family, { method, headers }: Received) {
    if (kindOfCaller === 'anyone') return null;
    const device = kindOfCaller === 'device';
    const person = world().people.get(device ? sessions.device(headers) : sessions.person(headers));
    if (!person) return device ? failure(401, 'This device is not signed in.') : redirect('/login');
    if (!device && method !== 'GET' && !sessions.csrfHolds(headers)) return failure(403, 'The CSRF token does not match.');
    return person;
  }

  return async request => {
    const found = route(request.method, request.path);
    if (!found) return failure(404, 'Not found.');
    const person = caller(found.family, request);
    if (person instanceof Reply) return person;
    if (request.problem) return failure(400, request.problem);
    const call = {
      // A route for anyone takes a Visit, which has no person.
      person: person as Call['person'],
      ids: found.ids,
      query: queryInput(request.query),
      body: new Input(request.body),
      upload: request.upload,
      world: world(),
      clock,
      sessions,
      request,
    };
    try {
      return wrapped(found.family, await found.handle(call));
    } catch (error) {
      if (error instanceof Refusal) return failure(error.status, error.message, error.action);
      console.error(`${request.method} ${request.address}`, error);
      return failure(500, String(error));
    }
  };
}

function wrapped({ answers }: Family, value: unknown): Reply {
  if (value instanceof Reply) return value;
  if (answers === 'flat') return json(200, { success: true, ...(value as object | undefined) });
  // An empty body is a success without data.
  return value === undefined ? new Reply(200) : json(200, { success: true, data: value });
}
