// The local bridge under plain Node, signed in to two project servers, and an agent that is connected to it.
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createApiBridge } from '../src/main/servers/api-bridge.js';
import { createBridge, type BridgeOptions } from '../src/main/bridge/bridge.js';
import { createPreview } from '../src/main/preview/preview.js';
import { createDataSource } from '../src/main/servers/data-source.js';
import { openSettings } from '../src/main/settings.js';
import { SAME_OWNER, openCookieStores, prepareSignedIn } from './sessions.js';

/** Plain Node has no window, so no preview ever opens. */
const NO_VIEWS = { get: () => undefined, onOpening: () => () => {} };

export interface LocalBridge {
  bridge: ReturnType<typeof createBridge>;
  settings: ReturnType<typeof openSettings>;
  userData: string;
  /** How often a call found the desktop server's session ended. */
  signedOut: () => number;
}

/** `live` is v4 production. Without it, v4 is not connected. Call `bridge.startBridge()` to make it listen. */
export async function openBridge(server: string, live?: string, more?: Partial<BridgeOptions>): Promise<LocalBridge> {
  const userData = await mkdtemp(join(tmpdir(), 'quorvel-bridge-'));
  await prepareSignedIn(userData, server, live);
  const cookieStores = await openCookieStores(userData);
  const settings = openSettings(join(userData, 'settings.json'));
  const { apiRequest } = createApiBridge(cookieStores);
  const data = createDataSource({
    apiRequest,
    cookieStores,
    settings,
    liveServer: live ?? 'http://localhost:9',
    owner: SAME_OWNER,
  });
  let signedOut = 0;
  const bridge = createBridge({
    ...data,
    uploadTaskFile: () => Promise.reject(new Error('No files here.')),
    browser: createPreview({
      views: NO_VIEWS,
      settings,
      getWorkbench: () => null,
      push: async () => {},
      isTerminalOpen: () => false,
    }).browser,
    settings,
    userData,
    version: '1.0.0',
    serverOrigin: () => server,
    onSignedOut: () => void signedOut++,
    ...more,
  });
  return { bridge, settings, userData, signedOut: () => signedOut };
}

export interface Agent {
  client: Client;
  /** The tool's answer; fails with the message that the agent reads. */
  call(name: string, args?: Record<string, unknown>): Promise<unknown>;
}

/** Connects an MCP client of the official library. */
export async function connectAgent(url: string, headers: Record<string, string>): Promise<Agent> {
  const client = new Client({ name: 'an-agent', version: '1' });
  const transport = new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } });
  await client.connect(transport);
  return {
    client,
    async call(name, args = {}) {
      const { content, isError } = await client.callTool({ name, arguments: args });
      const text = (content as { text: string }[])[0]!.text;
      if (isError) throw new Error(text);
      return JSON.parse(text) as unknown;
    },
  };
}
