// What an agent gets by the Model Context Protocol: the tools of its connection, and two that find and run the others.
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { CallToolRequestSchema, ErrorCode, ListToolsRequestSchema, McpError } from '@modelcontextprotocol/sdk/types.js';
import { AjvJsonSchemaValidator } from '@modelcontextprotocol/sdk/validation/ajv';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { z } from 'zod';
import { LEAN_TOOLSET } from './info.js';
import { jsonResult, toolError, type BridgeCaller, type ToolResult, type ToolRuns } from './runs.js';
import { browserTools } from '../bridge-tools/browser.js';
import { CORE_TOOL_NAMES } from '../bridge-tools/catalog.js';
import { FIND_MAX_LIMIT, findTools, type Searchable } from '../bridge-tools/find-tools.js';
import { text, whole } from '../bridge-tools/inputs.js';
import { jsonSchemaOf, problemsOf, unusedInputs, type ToolDefinition } from '../bridge-tools/tool.js';

const ROUTING =
  'Quorvel projects live on one of two servers: "qd" (the desktop server) or "v4" (v4 production). Every tool takes an optional source ("qd" or "v4"). Leave it out: the call goes to the server that owns the project or task you name, and calls that name no project read both servers and tag each result with its source. Pass source only when an error says the id exists on both servers, or when your brief names the task\'s server. For people, pages, sprints and defects, whose ids repeat, always pass the source that listed them, and never use ids of both servers in one call. A task\'s number (#412, ALP-412) is not its id: search_tasks finds the task by it. The browser_* tools drive the app\'s dev-server preview tab (localhost pages only): browser_open, then browser_snapshot for numbered elements to browser_click and browser_type; browser_report_bug files what you find as a bug task.';
/**
 * buildMcpServer looks the text up by the caller's toolset, so a new toolset needs an entry here.
 * Each text has to fit what listedFor returns for the same key: lean and min send the agent to
 * find_tools and run_tool, which a connection with the full list does not have.
 */
const INSTRUCTIONS = {
  '': ROUTING,
  lean: `${ROUTING} This connection lists only the core task, project and wiki tools. For anything else (sprints, epics, stories, checklists, defects, test cases, timelogs, dependencies, links, project context, users, wiki writes, the browser_* preview tools) call find_tools with a few keywords, then run_tool with the tool name and its args.`,
  min: `${ROUTING} This connection lists no Quorvel tools up front. Use it only when the user asks for something in Quorvel (add this to a task, comment, write it to the wiki): call find_tools with a few keywords, then run_tool with the tool name and its args.`,
};

/** This is short, since an answer that is larger than the socket's buffer has to wait for it. */
const HEADERS_AFTER_MS = 10;
/** Shared by all requests: the library would create one for each, which takes longer than most calls. */
const jsonSchemaValidator = new AjvJsonSchemaValidator();

/** A tool as one connection lists it. */
interface Listed extends Searchable {
  run(input: Record<string, unknown>, caller: BridgeCaller): Promise<ToolResult>;
}

const findInput = z.object({
  query: text(0, 200).optional().describe('Keywords, e.g. "sprint start" or "checklist item"'),
  limit: whole().max(FIND_MAX_LIMIT).optional(),
});
/**
 * Only the outer shape is checked here. What args holds is checked in run_tool, by the schema of
 * the named tool.
 */
const runInput = z.object({
  name: text(0, 80).describe('Tool name'),
  args: z.record(z.string(), z.unknown()).optional().describe('Tool input, per its schema'),
});

/**
 * Runs a tool and adds a note on inputs that it did not use. `given` is the input as sent, because
 * zod objects drop unknown keys by default and the parsed input may no longer show them. A call
 * through run_tool passes here twice: once with name and args, once with the named tool's own
 * args.
 */
async function runListed(tool: Listed, input: Record<string, unknown>, given: object | undefined, caller: BridgeCaller) {
  const result = await tool.run(input, caller);
  const unused = unusedInputs(tool, given);
  return unused ? { ...result, content: [...result.content, { type: 'text' as const, text: unused }] } : result;
}

export function createMcp(options: { version: string; catalog: readonly ToolDefinition[]; runs: ToolRuns }) {
  // run is replaced in each copy, so that a browser tool too goes through the runs, with their
  // read-only check and log. Catalog tools are passed by name, browser tools whole, because the
  // runs look names up in the catalog alone.
  const all: Listed[] = [
    ...options.catalog.map((t): Listed => ({ ...t, run: (input, caller) => options.runs.runMcpTool(t.name, input, caller) })),
    ...browserTools.map((t): Listed => ({ ...t, run: (input, caller) => options.runs.runBrowserTool(t, input, caller) })),
  ];
  // Holds neither find_tools nor run_tool, so run_tool cannot call itself. It is not filtered by
  // access either: a change from a read-only caller is refused in the runs.
  const byName = new Map(all.map(t => [t.name, t]));
  const isCore = (t: Searchable) => CORE_TOOL_NAMES.includes(t.name);
  const allowed = (caller: BridgeCaller) => all.filter(t => !caller.readOnly || t.kind === 'read');

  const find: Listed = {
    name: 'find_tools',
    kind: 'read',
    description:
      'Search the Quorvel tools not listed here by keyword; returns names, kinds, a short description and the input schema to pass to run_tool. An empty query lists all names.',
    input: findInput,
    async run(input, caller) {
      const { query, limit } = input as z.infer<typeof findInput>;
      // A lean connection already lists the core tools, so a search leaves them out; a min
      // connection lists none, so there the search covers them too.
      const deferredTools = allowed(caller).filter(t => caller.toolset !== LEAN_TOOLSET || !isCore(t));
      return jsonResult(findTools(deferredTools, query, limit), caller);
    },
  };
  // Its kind is update, yet listedFor adds it without asking allowed, so a read-only caller can
  // still run the read tools it finds.
  const runNamedTool: Listed = {
    name: 'run_tool',
    kind: 'update',
    description: 'Run a Quorvel tool found with find_tools.',
    input: runInput,
    async run(input, caller) {
      const { name, args } = input as z.infer<typeof runInput>;
      const named = byName.get(name);
      if (!named) return toolError(`Unknown tool: ${name}. Call find_tools to look it up.`);
      const checked = named.input.safeParse(args ?? {});
      return checked.success
        ? runListed(named, checked.data, args, caller)
        : toolError(`Invalid args for ${name}: ${problemsOf(checked.error)}`);
    },
  };

  function listedFor(caller: BridgeCaller): Listed[] {
    if (!caller.toolset) return allowed(caller);
    return [...(caller.toolset === LEAN_TOOLSET ? allowed(caller).filter(isCore) : []), find, runNamedTool];
  }

  function buildMcpServer(caller: BridgeCaller): McpServer {
    const mcp = new McpServer(
      { name: 'quorvel', version: options.version },
      { instructions: INSTRUCTIONS[caller.toolset], jsonSchemaValidator },
    );
    const listed = listedFor(caller);
    // The McpError is made only for its message, which puts the code in front, as in "MCP error
    // -32602: Tool x not found". The agent gets it as a tool result with isError, not as a
    // protocol error.
    const refused = (problem: string) => toolError(new McpError(ErrorCode.InvalidParams, problem).message);
    // The tools are listed without registerTool, which would create every schema again for each list.
    mcp.server.registerCapabilities({ tools: {} });
    mcp.server.setRequestHandler(ListToolsRequestSchema, () => ({
      tools: listed.map(({ name, description, input }) => ({ name, description, inputSchema: jsonSchemaOf(input) })),
    }));
    mcp.server.setRequestHandler(CallToolRequestSchema, async ({ params: { name, arguments: args } }) => {
      // Searches the connection's own list, not byName: with the min toolset, create_task called
      // directly is refused and has to go through run_tool.
      const tool = listed.find(t => t.name === name);
      if (!tool) return refused(`Tool ${name} not found`);
      const checked = tool.input.safeParse(args ?? {});
      if (checked.success) return runListed(tool, checked.data, args, caller);
      return refused(`Input validation error: Invalid arguments for tool ${name}: ${problemsOf(checked.error)}`);
    });
    return mcp;
  }

  /** Creates an MCP server for each request, so that nothing is left of a connection after its answer. */
  return async function serveMcp(caller: BridgeCaller, request: IncomingMessage, response: ServerResponse, body: unknown) {
    const server = buildMcpServer(caller);
    // Without a session id generator the transport is stateless, which fits a server that lives
    // for one request.
    const transport = new StreamableHTTPServerTransport({});
    // An answer that is ready soon is sent in one piece; for a slow tool, the headers are sent first. The socket is corked, not
    // the response, which would lose its text with Node.js 22.
    const { socket } = request;
    socket.cork();
    // After 10 ms this lets out whatever has been written so far. A response that ends sooner does
    // not need it, since Node.js uncorks the socket at the end.
    const late = setTimeout(() => socket.uncork(), HEADERS_AFTER_MS);
    // Comes after a full answer and also when the agent hangs up. The timer must be cleared, or on
    // a kept-alive socket it could undo the cork of the next request.
    response.once('close', () => {
      clearTimeout(late);
      void transport.close().then(() => server.close());
    });
    // connect has to come first, as it gives the transport the handler for incoming messages. The
    // body is then passed along already parsed, so the transport does not read the request stream
    // again.
    await server.connect(transport);
    await transport.handleRequest(request, response, body);
  };
}
