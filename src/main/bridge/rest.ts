// The REST side of the bridge, for scripts: all tools, and short paths for the most common ones.
import { sentenceOf } from '../../contract/channel.js';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { readJson, requestCaller, sendJson } from './http.js';
import type { ToolRuns } from './runs.js';
import { problemsOf, unusedInputs, type ToolDefinition } from '../bridge-tools/tool.js';

interface Answer {
  status: number;
  body: { success: boolean; data?: unknown; error?: string; note?: string };
}
const failure = (status: number, error: string): Answer => ({ status, body: { success: false, error } });
/**
 * An empty note is left out of the body, since spreading an empty string adds nothing.
 */
const success = (data: unknown, note = ''): Answer => ({ status: 200, body: { success: true, data, ...(note && { note }) } });

/** The parts of the path after /api/; undefined if one of them cannot be decoded. */
function segmentsOf(url: URL): string[] | undefined {
  try {
    // /api/tasks/412/ splits into an empty part, api, tasks, 412 and another empty part; slice
    // drops the first two and filter the last, which leaves tasks and 412. Decoding comes after
    // the split, so an encoded slash stays inside its part.
    return url.pathname.split('/').slice(2).filter(Boolean).map(decodeURIComponent);
  } catch {
    return undefined;
  }
}

export function createRest(options: { catalog: readonly ToolDefinition[]; runTool: ToolRuns['runTool'] }) {
  const tools = new Map(options.catalog.map(t => [t.name, t]));

  async function answer(request: IncomingMessage, url: URL): Promise<Answer> {
    const notFound = failure(404, 'Not found');
    const segments = segmentsOf(url);
    if (!segments) return notFound;
    const caller = requestCaller(request, url);
    const source = url.searchParams.get('source') || undefined;
    // Answers 404 for an unknown name and 422 for input that the schema refuses. An error of the
    // tool itself is not caught here; handleRest turns it into a 400. Unused inputs are looked for
    // in the raw input, as the parsed one may have lost them.
    const run = async (name: string, input: object): Promise<Answer> => {
      const tool = tools.get(name);
      const checked = tool?.input.safeParse(input);
      if (!tool || !checked) return failure(404, `Unknown tool: ${name}`);
      if (!checked.success) return failure(422, problemsOf(checked.error));
      return success(await options.runTool('api', name, checked.data, caller), unusedInputs(tool, input));
    };

    const [area, id] = segments;
    const route = `${request.method} ${[area, id && '*', ...segments.slice(2)].filter(Boolean).join('/')}`;
    if (route === 'GET tools') {
      const allowed = options.catalog.filter(t => !caller.readOnly || t.kind === 'read');
      return success(allowed.map(({ name, kind, description }) => ({ name, kind, description })));
    }
    if (route === 'POST tools/*') {
      // Asked before the body is read, so an unknown name gets its 404 whatever was sent with it.
      if (!tools.has(id!)) return failure(404, `Unknown tool: ${id}`);
      return run(id!, (await readJson(request)) ?? {});
    }
    if (route === 'GET projects') return run('list_projects', { limit: 100, source });
    if (route === 'GET projects/*/tasks') {
      const q = url.searchParams.get('search') || undefined;
      return run('search_tasks', { project_id: id, q, status: 'open', source });
    }
    if (area !== 'tasks' || !id) return notFound;
    if (route === 'GET tasks/*') return run('get_task', { task_id: id, source });
    // Object turns a null or plain-value body into an object, so the lookups below give undefined
    // and the tool's schema decides.
    const body = Object(await readJson(request)) as Record<string, unknown>;
    // A source in the body goes before one in the query.
    const target = { task_id: id, source: body['source'] ?? source };
    if (route === 'POST tasks/*/comments') return run('add_task_comment', { ...target, body: body['body'] });
    if (route === 'PATCH tasks/*/status') return run('update_task', { ...target, status: body['status'] });
    return notFound;
  }

  return async function handleRest(request: IncomingMessage, response: ServerResponse, url: URL): Promise<void> {
    const { status, body } = await answer(request, url).catch(e => failure(400, sentenceOf(e)));
    sendJson(response, status, body);
  };
}
