// For tests of the bridge's tools: an agent and one project server.
import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { TERMINAL_HEADER } from '../src/main/bridge/info.js';
import { connectAgent, openBridge } from './bridge.js';
import { startStandIn, type StandIn } from './server/stand-in.js';

/** What a tool call did: the requests that reached the desktop server, and its answer or its error. */
interface Outcome {
  /** Such as 'PATCH /scrum/api/tasks/4/title {"title":"New"}'. */
  sent: string[];
  answer?: unknown;
  error?: string | undefined;
}
export type ToolCall = [tool: string, args: Record<string, unknown>, outcome: Outcome, prepare?: (server: StandIn) => void];

async function start() {
  const server = await startStandIn({ kind: 'desktop' });
  const { bridge, settings, userData } = await openBridge(server.url);
  await bridge.startBridge();
  const { mcpUrl, token } = bridge.bridgeInfo()!;
  const headers: Record<string, string> = { Authorization: `Bearer ${token}` };
  const agent = await connectAgent(mcpUrl, headers);
  return {
    server,
    bridge,
    settings,
    /** The server has its start data, changed only by `prepare`. */
    async run(tool: string, args: Record<string, unknown>, prepare?: (server: StandIn) => void): Promise<Outcome> {
      server.reset();
      headers[TERMINAL_HEADER] = randomUUID(); // so that the bridge takes it for an agent that has read nothing yet
      prepare?.(server);
      const outcome = await agent.call(tool, args).then(
        answer => ({ answer, error: undefined }),
        (e: Error) => ({ error: e.message }),
      );
      return { sent: server.log().map(lineOf), ...outcome };
    },
    async close() {
      await agent.client.close();
      await server.close();
      await rm(userData, { recursive: true });
    },
  };
}

function lineOf({ method, path, query, body }: ReturnType<StandIn['log']>[number]): string {
  const asked = query.map(([name, value]) => `${name}=${value}`).join('&');
  const sent = method === 'GET' || Object.keys(body).length === 0 ? '' : ` ${JSON.stringify(body)}`;
  return `${method} ${path}${asked && `?${asked}`}${sent}`;
}

/** The same for all tests of a file. */
export let table: Awaited<ReturnType<typeof start>>;
beforeAll(async () => void (table = await start()));
afterAll(() => table.close());

export const testCalls = (calls: ToolCall[]) =>
  test.each(calls)('%s %j', async (tool, args, outcome, prepare) => {
    expect(await table.run(tool, args, prepare)).toMatchObject({ error: undefined, ...outcome }); // a failure then shows the tool's error
  });
