// A turn of Codex, which reads its message as plain text and reports whole items as JSON lines. It cannot ask the user.
import { isRecord, recordOf, textOf } from '../../contract/values.js';
import { codexAccess, type CodexPlace } from './codex-access.js';
import type { BridgeTools, Driver, TurnPlan } from './driver.js';
import { textWithInstructions } from './instructions.js';
import { errorText, resultText, tokenCount } from './readers.js';
import { knownEffort } from './request.js';
import type { Emit, OutputRecord } from './turn.js';

/** The session's file is missing or unreadable, as after a crash or on a full disk. */
const SESSION_GONE = /no rollout found for thread id|failed to read thread/;

function codexArgs({ request, images, bridge, codeFolder }: TurnPlan, place: CodexPlace): string[] {
  const { resume } = request;
  const effort = knownEffort(request);
  const readOnly = request.access === 'read' ? `,"${bridge.accessHeader}"="${bridge.readAccess}"` : '';
  const settings = [
    ...codexAccess(place, codeFolder),
    `mcp_servers.quorvel.url="${bridge.leanMcpUrl}"`,
    'mcp_servers.quorvel.bearer_token_env_var="QUORVEL_API_TOKEN"',
    `mcp_servers.quorvel.http_headers={"${bridge.originHeader}"="${bridge.chatOrigin}"${readOnly}}`,
    'mcp_servers.quorvel.default_tools_approval_mode="approve"',
    'mcp_servers.quorvel.required=true', // otherwise the turn may begin before the bridge's tools are loaded
    ...(effort ? [`model_reasoning_effort="${effort}"`] : []),
  ];
  return [
    resume ? ['exec', 'resume'] : ['exec'],
    images?.files.flatMap(({ file }) => ['-i', file]) ?? [],
    settings.flatMap(setting => ['-c', setting]),
    // Without this, a command that the user has once allowed for good would run outside the sandbox.
    ['--ignore-rules', '--json', '--skip-git-repo-check'],
    request.model ? ['-m', request.model] : [],
    resume ? [resume, '-'] : ['-'],
  ].flat();
}

function mcpToolCall(item: OutputRecord, completed: boolean, tools: BridgeTools, emit: Emit): void {
  const [server, tool] = [textOf(item['server']), textOf(item['tool'])];
  const { name, input } =
    server === 'quorvel' ? tools.unwrapToolCall(tool, item['arguments']) : { name: tool, input: item['arguments'] };
  const call = { type: 'tool', id: textOf(item['id']), name: `mcp__${server}__${name}`, input } as const;
  if (!completed) return emit({ ...call, status: 'running' });
  const status = item['status'] === 'failed' || item['error'] ? 'error' : 'done';
  emit({ ...call, status, output: resultText(recordOf(item['error'])['message'] || recordOf(item['result'])['content']) });
}

function itemEvent(item: OutputRecord, completed: boolean, tools: BridgeTools, emit: Emit): void {
  switch (item['type']) {
    case 'agent_message':
      if (completed) emit({ type: 'text', delta: textOf(item['text']), whole: true });
      return;
    case 'reasoning':
      return emit({ type: 'thinking' });
    case 'mcp_tool_call':
      return mcpToolCall(item, completed, tools, emit);
    case 'command_execution': {
      const status = completed ? 'done' : 'running';
      return emit({ type: 'tool', id: textOf(item['id']), name: 'shell', input: { command: item['command'] }, status });
    }
    case 'error':
      if (completed) emit({ type: 'notice', text: textOf(item['message']) });
  }
}

function codexEvent(record: OutputRecord, tools: BridgeTools, emit: Emit): void {
  const { type, item, usage, error, message } = record;
  switch (type) {
    case 'turn.completed':
      if (isRecord(usage))
        emit({
          type: 'usage',
          inputTokens: tokenCount(usage['input_tokens']),
          outputTokens: tokenCount(usage['output_tokens']),
          cacheRead: tokenCount(usage['cached_input_tokens']),
          contextWindow: null,
        });
      return emit({ type: 'done', ok: true, error: null });
    case 'turn.failed':
      return emit({ type: 'done', ok: false, error: errorText(error ?? message) });
    case 'error':
      return emit({ type: 'notice', text: errorText(message ?? error) }); // these are retries, after which it continues
    default:
      if (textOf(type).startsWith('item.')) itemEvent(recordOf(item), type === 'item.completed', tools, emit);
  }
}

export const codexDriver = (plan: TurnPlan, place: CodexPlace): Driver => ({
  args: codexArgs(plan, place),
  drive(turn) {
    let sessionId = '';
    turn.readRecords(record => {
      if (record['type'] === 'thread.started') sessionId = textOf(record['thread_id']);
      // Reported only now: a thread that is stopped before its turn has started would continue without its beginning.
      if (record['type'] === 'turn.started') turn.emit({ type: 'session', sessionId });
      codexEvent(record, plan.tools, turn.emit);
    });
    turn.closing.on(() => {
      if (plan.request.resume && SESSION_GONE.test(turn.lastErrors)) turn.loseSession();
    });
    turn.child.stdin.end(textWithInstructions(plan));
  },
});
