import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { createControls, type Controls } from './controls.js';
import { createAnswer } from './core/answer.js';
import { Clock } from './core/clock.js';
import { RequestLog } from './core/log.js';
import { failure, json, send, type Reply } from './core/reply.js';
import { receive, type Received } from './core/request.js';
import { Rules, type Delay } from './core/rules.js';
import { Sessions } from './core/sessions.js';
import type { Kind } from './data/kind.js';
import { addSample } from './data/sample.js';
import { createWorld, type World } from './world.js';

export interface StandInOptions {
  kind: Kind;
  /** Missing: any free one. */
  port?: number;
  /** Adds many more tasks, for people to look at. Tests need the small start data. */
  sample?: boolean;
  /** The real time, from which the server's clock starts. */
  now?: () => number;
}

export interface StandIn extends Controls {
  kind: Kind;
  /** Such as "http://127.0.0.1:4100". */
  url: string;
  /** The live records: a test may read and change them directly. */
  readonly world: World;
  close(): Promise<void>;
}

/** Starts one of the two project servers, with its own data, sessions and rules. Only this computer can reach it. */
export async function startStandIn({ kind, port = 0, sample = false, now }: StandInOptions): Promise<StandIn> {
  const clock = new Clock(now);
  const sessions = new Sessions(clock);
  const log = new RequestLog(clock);
  const rules = new Rules();
  const begin = () => {
    const fresh = createWorld(kind, clock);
    if (sample) addSample(fresh, clock);
    return fresh;
  };
  let world = begin();
  const controls = createControls({ clock, log, rules, sessions, world: () => world, restart: () => (world = begin()) });
  const answer = createAnswer(kind, { clock, sessions, world: () => world });

  async function serve(message: IncomingMessage, response: ServerResponse): Promise<void> {
    const request = await receive(message);
    if (request.path.startsWith('/_test/')) {
      send(response, control(controls, request));
      return;
    }
    const entry = log.open(request, sessions.person(request.headers) ?? sessions.device(request.headers));
    response.once('close', () => log.close(entry));
    const delay = rules.delayOf(request);
    const ordered = rules.answerOf(request);
    const wait = async (time: Delay) => (typeof time === 'number' ? sleep(time, undefined, { ref: false }) : time);
    if (delay && !delay.after) await wait(delay.time);
    const normal = !ordered || ordered.after ? await answer(request) : null;
    if (delay?.after) await wait(delay.time);
    const reply = ordered?.reply ?? normal;
    if (reply) send(response, reply);
  }

  // Clients close idle connections. If the server did so too, a busy computer could lose a request.
  const server = createServer({ keepAliveTimeout: 0 }, (message, response) => {
    // Only a request that was interrupted gets here, so there is nobody to answer.
    serve(message, response).catch(() => response.destroy());
  });
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(port, '127.0.0.1', resolve));

  // Cookies ignore the port, so the two servers have different host names. That way one cookie store can hold both sessions.
  const host = kind === 'desktop' ? '127.0.0.1' : 'localhost';
  return {
    ...controls,
    kind,
    url: `http://${host}:${(server.address() as AddressInfo).port}`,
    get world() {
      return world;
    },
    async close() {
      const closed = new Promise(resolve => server.close(resolve));
      server.closeAllConnections();
      await closed;
    },
  };
}

/** The body is the list of the function's arguments. */
function control(controls: Controls, { method, path, bytes }: Received): Reply {
  const name = path.slice('/_test/'.length);
  if (method !== 'POST' || !Object.hasOwn(controls, name)) return failure(404, 'Not found.');
  const run = controls[name as keyof Controls] as (...args: unknown[]) => unknown;
  try {
    const args: unknown = JSON.parse(bytes.toString() || '[]');
    return json(200, run(...(Array.isArray(args) ? args : [args])) ?? null);
  } catch (error) {
    return failure(400, String(error));
  }
}
