// Both stand-in servers without a network, for stories that need thousands of answers.
import type { ApiRequest, ApiResult, Source } from '../../src/contract/data.js';
import { createApiBridge } from '../../src/main/servers/api-bridge.js';
import { createAnswer } from '../server/core/answer.js';
import { Clock } from '../server/core/clock.js';
import { Sessions } from '../server/core/sessions.js';
import { growers, type Growth } from '../server/grow.js';
import { createWorld } from '../server/world.js';

/** Ann's number on both servers. */
const ANN = 7;

function startServer(kind: 'desktop' | 'v4') {
  const clock = new Clock();
  const sessions = new Sessions(clock);
  const world = createWorld(kind, clock);
  const answer = createAnswer(kind, { clock, sessions, world: () => world });
  const cookie = sessions.start(ANN)[0]!;

  async function fetch(url: string, { method = 'GET', headers, body }: RequestInit = {}): Promise<Response> {
    const { pathname: path, search, searchParams } = new URL(url);
    const sent = typeof body === 'string' ? body : '';
    const reply = await answer({
      method,
      path,
      address: path + search,
      query: [...searchParams],
      headers: { ...(headers as Record<string, string>), cookie },
      bytes: Buffer.from(sent),
      body: sent ? (JSON.parse(sent) as Record<string, unknown>) : {},
      upload: null,
      problem: null,
    });
    return { status: reply.status, headers: new Headers(), text: async () => String(reply.body) } as Response;
  }
  const { apiRequest } = createApiBridge({ get: () => ({ fetch, cookies: async () => [] }) as never });
  const ask = (request: ApiRequest): Promise<ApiResult> => apiRequest('http://server.test', request, () => {});
  return { world, grow: (what: Growth, size: number) => growers[what](world, size, clock), ask };
}

export type Servers = ReturnType<typeof startServers>;

/** Fresh ones, with Ann signed in. `ask` answers at once, as the main process would. */
export const startServers = (): Record<Source, ReturnType<typeof startServer>> => ({
  qd: startServer('desktop'),
  v4: startServer('v4'),
});
