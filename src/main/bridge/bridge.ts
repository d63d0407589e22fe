// The local bridge, through which agent tools on this machine read and change project data as the signed-in user. It listens on
// the loopback address, and offers the same tools by MCP at /mcp and by REST under /api/.
import { sentenceOf } from '../../contract/channel.js';
import { randomBytes } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { ToolKind } from '../../contract/bridge.js';
import { SOURCE_DESKTOP, SOURCE_V4, type ApiResult, type Source, type TaskFileUpload } from '../../contract/data.js';
import { recordOf } from '../../contract/values.js';
import { within } from '../../system/signal.js';
import { createActivityLog, type ActivityLog } from './activity-log.js';
import { authorized, readJson, requestCaller, sendJson } from './http.js';
import { HOST, infoOf, writeClaudeConfigs, type BridgeInfo } from './info.js';
import { createRest } from './rest.js';
import { createToolRuns } from './runs.js';
import type { BrowserController } from '../bridge-tools/browser-controller.js';
import { browserTools } from '../bridge-tools/browser.js';
import { buildCatalog, META_TOOLS } from '../bridge-tools/catalog.js';
import { createClient } from '../bridge-tools/client.js';
import { createRouter, TOO_LATE } from '../bridge-tools/router.js';
import type { DataSource } from '../servers/data-source.js';
import type { Settings } from '../settings.js';

/** The one tool that the app's own window may run. */
const APP_TOOLS = ['create_handoff'];

/**
 * Many agents give up on a call after a minute, and repeat it. They must get an answer before, even if the right server had to be
 * found first: that a change may have been made, or that one of the servers does not answer.
 */
const ANSWER_LIMIT_MS = 45_000;
const NO_ANSWER: ApiResult = { ok: false, status: 0, error: `Can't reach the server (${TOO_LATE}).` };

export interface BridgeOptions extends Pick<DataSource, 'dataRequest' | 'v4Connection'> {
  /** Attaches a file to a task. Fails with a sentence. */
  uploadTaskFile: (file: TaskFileUpload) => Promise<unknown>;
  settings: Pick<Settings, 'get'>;
  /** The app's data folder. */
  userData: string;
  version: string;
  serverOrigin: () => string;
  /** Called when the desktop server's session has ended. */
  onSignedOut: () => void;
  /** Controls the dev-server preview for the agents of a terminal; the empty text stands for all other agents. */
  browser: (terminal: string) => BrowserController;
}

/** A tool call without the detour by run_tool. */
export interface EffectiveToolCall {
  name: string;
  /** Missing for a name that is no tool of the bridge. */
  kind?: ToolKind;
  input: Record<string, unknown>;
}

export interface Bridge extends Omit<ActivityLog, 'record'> {
  /** Call it once. If it fails, the app runs without a bridge. */
  startBridge(): Promise<{ port: number }>;
  /** Undefined until the bridge listens. Read it again at each use. */
  bridgeInfo(): BridgeInfo | undefined;
  runAppTool(name: string, input: unknown): Promise<unknown>;
  /** Every tool that an agent can call. */
  toolCatalog(): { name: string; kind: ToolKind }[];
  unwrapToolCall(name: string, input: unknown): EffectiveToolCall;
}

export function createBridge(options: BridgeOptions): Bridge {
  const { record, ...activity } = createActivityLog();
  const catalog = buildCatalog({ wikiPageLimit: () => options.settings.get('agentWikiPageLimit') });
  const clientsAt = (origin: string) => {
    // The user may have signed in elsewhere meanwhile, and that session has not ended.
    const onSignedOut = () => {
      if (origin === options.serverOrigin()) options.onSignedOut();
    };
    const clientOf = (source: Source) =>
      createClient(request =>
        within(ANSWER_LIMIT_MS, options.dataRequest(origin, { ...request, source }, onSignedOut), NO_ANSWER),
      );
    return { origin, [SOURCE_DESKTOP]: clientOf(SOURCE_DESKTOP), [SOURCE_V4]: clientOf(SOURCE_V4) };
  };
  let clients = clientsAt('');
  const router = createRouter({
    clientFor(source) {
      // A call keeps the server with which it began. If the user signs in elsewhere, the same id would mean another record there.
      if (clients.origin !== options.serverOrigin()) clients = clientsAt(options.serverOrigin());
      return clients[source];
    },
    v4Connection: () => options.v4Connection(options.serverOrigin()),
  });
  const runs = createToolRuns({ catalog, router, record, uploadFile: options.uploadTaskFile, browser: options.browser });
  const handleRest = createRest({ catalog, runTool: runs.runTool });
  /** Loaded when the first agent connects, since the MCP library is slow to load. */
  const loadMcp = async () => (await import('./mcp.js')).createMcp({ version: options.version, catalog, runs });
  let mcp: ReturnType<typeof loadMcp> | undefined;

  let token = '';
  let port = 0;

  async function handleMcp(request: IncomingMessage, response: ServerResponse, url: URL): Promise<void> {
    const failure = (status: number, code: number, message: string) =>
      sendJson(response, status, { jsonrpc: '2.0', error: { code, message }, id: null });
    if (request.method !== 'POST') return failure(405, -32000, 'Method not allowed');
    try {
      const body = await readJson(request);
      const serveMcp = await (mcp ??= loadMcp());
      await serveMcp(requestCaller(request, url), request, response, body);
    } catch (e) {
      if (!response.headersSent) failure(500, -32603, sentenceOf(e));
    }
  }

  async function handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!authorized(request, port, token)) return sendJson(response, 401, { success: false, error: 'Unauthorized' });
    const base = `http://${HOST}:${port}`;
    const target = request.url ?? '';
    const url = URL.canParse(target, base) ? new URL(target, base) : undefined; // "//" is a possible target, but not an address
    if (url?.pathname === '/mcp') return handleMcp(request, response, url);
    if (url?.pathname.startsWith('/api/')) return handleRest(request, response, url);
    return sendJson(response, 404, { success: false, error: 'Not found' });
  }

  const toolCatalog = () => [...catalog, ...browserTools, ...META_TOOLS].map(({ name, kind }) => ({ name, kind }));
  const kinds = new Map(toolCatalog().map(t => [t.name, t.kind]));
  const call = (name: string, input: unknown): EffectiveToolCall => {
    const kind = kinds.get(name);
    return { name, ...(kind && { kind }), input: recordOf(input) };
  };

  return {
    ...activity,
    toolCatalog,
    bridgeInfo: () => (port ? infoOf({ port, token, userData: options.userData }) : undefined),

    startBridge() {
      token = randomBytes(32).toString('base64url');
      // The bridge itself refuses a request without a Host, like any other that is not allowed. Idle connections stay open until
      // the agent closes them: if the bridge closed them, a tool call that has just been sent could be lost.
      const server = createServer({ requireHostHeader: false, keepAliveTimeout: 0 }, (request, response) => {
        handle(request, response).catch(e => {
          console.warn('[bridge] a request failed', sentenceOf(e));
          response.destroy();
        });
      });
      return new Promise((resolve, reject) => {
        server.on('error', reject);
        server.listen(0, HOST, () => {
          ({ port } = server.address() as AddressInfo);
          try {
            writeClaudeConfigs(infoOf({ port, token, userData: options.userData }), options.userData);
          } catch (e) {
            console.warn('[bridge] could not write the configuration files for agents', sentenceOf(e));
          }
          resolve({ port });
        });
      });
    },

    async runAppTool(name, input) {
      if (!token) throw new Error('The Quorvel bridge is not running yet.');
      if (!APP_TOOLS.includes(name)) throw new Error(`The app cannot run ${name}.`);
      return runs.runTool('app', name, recordOf(input), { origin: 'app', readOnly: false, toolset: '' });
    },

    unwrapToolCall(name, input) {
      if (name !== 'run_tool') return call(name, input);
      const { name: named, args } = recordOf(input);
      const isMeta = META_TOOLS.some(t => t.name === named);
      // If the name is unknown, the call stays one of run_tool, which is never allowed without asking.
      return kinds.has(String(named)) && !isMeta ? call(String(named), args) : call(name, input);
    },
  };
}
