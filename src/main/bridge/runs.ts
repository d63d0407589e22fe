// Runs a tool for a caller: checks for read-only access, finds the right server, and writes to the activity log.
import { MAY_BE_DONE } from '../../contract/answers.js';
import { sentenceOf } from '../../contract/channel.js';
import type { ActivityEntry, RecordChange } from '../../contract/bridge.js';
import { isSource } from '../../contract/data.js';
import { isRecord } from '../../contract/values.js';
import type { ActivityLog } from './activity-log.js';
import type { BrowserController, BrowserToolContext } from '../bridge-tools/browser-controller.js';
import type { BrowserTool, Content } from '../bridge-tools/browser.js';
import { NUMERIC_ID, ServerError, type ToolClient } from '../bridge-tools/client.js';
import type { ToolRouter } from '../bridge-tools/router.js';
import { summarize } from '../bridge-tools/summary.js';
import type { ToolDefinition } from '../bridge-tools/tool.js';
import { notingChanges } from '../bridge-tools/what-was-done.js';

export interface BridgeCaller {
  origin: ActivityEntry['origin'];
  readOnly: boolean;
  /** The terminal in which the agent runs; empty outside the app's terminals. */
  terminal?: string | undefined;
  needsStructuredResults?: boolean;
  /** Which tools the MCP connection lists; empty for all. */
  toolset: 'lean' | 'min' | '';
  /** Whether the agent was stopped, or has given up on the call. */
  hasGone?: () => boolean;
}

type Input = Record<string, unknown>;
/** A tool's result in the format of MCP. */
export type ToolResult = { content: Content[]; structuredContent?: { result: unknown }; isError?: boolean };

export interface ToolRuns {
  runTool(via: ActivityEntry['via'], name: string, input: Input | undefined, caller: BridgeCaller): Promise<unknown>;
  /** Runs a tool for MCP. A failure is returned as a result, so that the agent can read it. */
  runMcpTool(name: string, input: Input | undefined, caller: BridgeCaller): Promise<ToolResult>;
  runBrowserTool(tool: BrowserTool, input: Input | undefined, caller: BridgeCaller): Promise<ToolResult>;
}

const textResult = (text: string): ToolResult => ({ content: [{ type: 'text', text }] });
/** Without spaces, since agents pay for every character. */
export const jsonResult = (result: unknown, { needsStructuredResults }: BridgeCaller): ToolResult => ({
  ...textResult(JSON.stringify(result)),
  ...(needsStructuredResults && !isRecord(result) && { structuredContent: { result } }),
});
export const toolError = (text: string): ToolResult => ({ ...textResult(text), isError: true });

const READ_ONLY = 'This chat is read-only.';

/** The result of a call, if it looks like a task. */
function itemOf(result: unknown): ActivityEntry['item'] {
  const { id, key, title } = Object(result) as { id?: unknown; key?: unknown; title?: string };
  return typeof key === 'string' && Number(id) ? { id: Number(id), key, title: title ?? '' } : undefined;
}

export function createToolRuns(options: {
  catalog: readonly ToolDefinition[];
  router: ToolRouter;
  record: ActivityLog['record'];
  uploadFile: BrowserToolContext['uploadFile'];
  browser: (terminal: string) => BrowserController;
}): ToolRuns {
  const byName = new Map(options.catalog.map(t => [t.name, t]));

  const runTool: ToolRuns['runTool'] = async (via, name, input = {}, { origin, readOnly, terminal = '', hasGone }) => {
    const tool = byName.get(name);
    if (!tool) throw new Error(`Unknown tool: ${name}`);
    if (readOnly && tool.kind !== 'read') throw new Error(READ_ONLY);
    const changed: RecordChange[] = [];
    const call = () => ({ via, tool: name, kind: tool.kind, origin, ...(changed.length > 0 && { changed }) });
    let named = NUMERIC_ID.test(String(input['task_id'])) ? Number(input['task_id']) : undefined;
    // Screens reload a task by its number. If the call has a uniq id, the number that the tool finds for it goes into the log.
    const notingTask = (client: ToolClient): ToolClient => {
      const taskId: ToolClient['taskId'] = async ref => {
        const id = await client.taskId(ref);
        if (ref === input['task_id']) named = id;
        return id;
      };
      return { ...client, caller: `${origin} ${terminal}`, taskId, task: async ref => client.task(await taskId(ref)) };
    };
    const run: ToolDefinition['run'] = async (given, client) => {
      if (tool.kind === 'read') return tool.run(given, notingTask(client));
      // Finding the right server can take a while. After a stop, nobody expects a change any more.
      if (hasGone?.()) throw new Error('The agent has gone, so nothing was changed.');
      return tool.run(given, notingTask(notingChanges(client, changed)));
    };
    try {
      const { source, result } = await options.router.run({ ...tool, run }, input);
      const item = itemOf(result);
      const taskId = item?.id ?? named;
      options.record({
        ...call(),
        source,
        ...(taskId && { taskId }),
        ...(item && { item }),
        ok: true,
        summary: summarize(name, input),
      });
      return result;
    } catch (e) {
      // An agent that is only told of the failure repeats everything, and creates a second task or sends a second e-mail.
      if (changed.length > 0 && e instanceof ServerError) e.message += ` ${MAY_BE_DONE}`;
      const source = isSource(input['source']) ? input['source'] : (Object(e) as { source?: 'qd' | 'v4' }).source;
      // Without the server, a number may stand for two tasks.
      const where = source && { source, ...(named && { taskId: named }) };
      options.record({ ...call(), ...where, ok: false, summary: `${summarize(name, input)}: ${sentenceOf(e)}` });
      throw e;
    }
  };

  return {
    runTool,
    runMcpTool: (name, input, caller) =>
      runTool('mcp', name, input, caller).then(
        result => jsonResult(result ?? null, caller),
        e => toolError(sentenceOf(e)),
      ),
    async runBrowserTool(tool, input = {}, caller) {
      const call = { via: 'mcp', tool: tool.name, kind: tool.kind, origin: caller.origin } as const;
      try {
        if (caller.readOnly && tool.kind !== 'read') throw new Error(READ_ONLY);
        const { content, summary, recorded } = await tool.run(input, {
          browser: options.browser(caller.terminal ?? ''),
          runTool(name, nested) {
            const isRead = byName.get(name)?.kind === 'read'; // what a tool reads for itself, its agent has not read
            return runTool('mcp', name, nested, isRead ? { ...caller, terminal: tool.name } : caller);
          },
          uploadFile: options.uploadFile,
        });
        if (!recorded) options.record({ ...call, ok: true, summary });
        return { content };
      } catch (e) {
        options.record({ ...call, ok: false, summary: `${tool.name.replaceAll('_', ' ')}: ${sentenceOf(e)}` });
        return toolError(sentenceOf(e));
      }
    },
  };
}
