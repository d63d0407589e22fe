// A turn of Claude Code, which reads and writes JSON records, one per line.
import { BRIDGE_TOOL_PREFIX } from '../../contract/chat.js';
import { isRecord, listOf, recordOf, textOf } from '../../contract/values.js';
import { CLAUDE_ASKED_TOOLS, handleControlRequest } from './claude-control.js';
import type { Driver, TurnPlan } from './driver.js';
import { attachedText } from './instructions.js';
import { errorText, resultText, tokenCount } from './readers.js';
import { knownEffort } from './request.js';
import type { Emit, OutputRecord } from './turn.js';

/** All of Claude Code's own tools that it gets in a chat. */
const CLAUDE_TOOLS = [...CLAUDE_ASKED_TOOLS, 'Agent', 'AskUserQuestion', 'Skill', 'ToolSearch'];
/** These are in the settings, since variables that the user has set there would win over the environment of the process. */
const CLAUDE_ENV = {
  CLAUDE_CODE_DISABLE_FILE_MENTIONS: '1', // otherwise it replaces each "@/path" by a file, even in pasted text
  CLAUDE_CODE_DISABLE_BACKGROUND_TASKS: '1', // otherwise a subagent continues after the reply has ended
  MCP_CONNECTION_NONBLOCKING: '0', // otherwise older versions ask the model before they know the bridge's tools
};
/** The model of messages that Claude Code writes itself. */
const NO_MODEL = '<synthetic>';
const SESSION_GONE = 'resume_target_not_found';
const NO_SESSION = /^No conversation found/;
/** Claude Code gives this advice to a user who is not signed in, but the chat does not have the command. */
const LOGIN_ADVICE = 'Please run /login';
/** The output of "/compact". */
const COMMAND_OUTPUT = /^<local-command-stdout>(.+)<\/local-command-stdout>$/s;

/** Settings for the command line, which win over the user's own. */
function claudeSettings(asked: string[]): string {
  // A hook of the user could answer a permission request.
  return JSON.stringify({ env: CLAUDE_ENV, disableAllHooks: true, permissions: { ask: asked } });
}

function claudeArgs({ request, instructions, bridge, tools }: TurnPlan): string[] {
  const { access, model, resume, fork } = request;
  const effort = knownEffort(request);
  const catalog = tools.toolCatalog();
  const rule = ({ name }: { name: string }) => BRIDGE_TOOL_PREFIX + name;
  const reads = catalog.filter(({ kind }) => kind === 'read').map(rule);
  const changes = catalog.filter(({ kind }) => kind !== 'read').map(rule);
  return [
    ['-p', '--input-format', 'stream-json', '--output-format', 'stream-json', '--verbose', '--include-partial-messages'],
    ['--permission-prompt-tool', 'stdio'],
    ['--mcp-config', access === 'read' ? bridge.chatReadConfig : bridge.chatConfig, '--strict-mcp-config'],
    ['--permission-mode', 'default', '--tools', CLAUDE_TOOLS.join(',')],
    ['--allowedTools', ...(access === 'ask' ? reads : ['mcp__quorvel'])],
    ['--settings', claudeSettings(access === 'ask' ? [...CLAUDE_ASKED_TOOLS, ...changes] : CLAUDE_ASKED_TOOLS)],
    ['--append-system-prompt', instructions],
    model ? ['--model', model] : [],
    effort ? ['--effort', effort] : [],
    resume ? ['--resume', resume, ...(fork ? ['--fork-session'] : [])] : [],
  ].flat();
}

function streamEvent({ type, delta, content_block: block }: OutputRecord, emit: Emit): void {
  if (type === 'content_block_delta' && recordOf(delta)['type'] === 'text_delta')
    emit({ type: 'text', delta: textOf(recordOf(delta)['text']) });
  if (type === 'content_block_start' && recordOf(block)['type'] === 'thinking') emit({ type: 'thinking' });
}

const blocksOf = (message: OutputRecord, type: string) =>
  listOf(message['content'])
    .map(recordOf)
    .filter(block => block['type'] === type);

/** The message's text is left out here, since it has already come in pieces. */
function assistantMessage(message: OutputRecord, emit: Emit): void {
  for (const { id, name, input } of blocksOf(message, 'tool_use'))
    emit({ type: 'tool', id: textOf(id), name: textOf(name), input, status: 'running' });
  const { usage, model } = message;
  if (!isRecord(usage) || model === NO_MODEL) return;
  const count = (name: string) => tokenCount(usage[name]) ?? 0;
  const cacheRead = count('cache_read_input_tokens');
  const inputTokens = count('input_tokens') + cacheRead + count('cache_creation_input_tokens');
  emit({ type: 'usage', inputTokens, outputTokens: count('output_tokens'), cacheRead, contextWindow: null });
}

/** Older versions say only in a sentence that they have no such session. Newer ones also give a reason, even if they have two. */
const isSessionGone = ({ startup_failure_reason: reason, errors }: OutputRecord) =>
  reason === SESSION_GONE || listOf(errors).some(error => NO_SESSION.test(textOf(error)));

/** `sessionId` is empty if no session has opened. A failed result names the one that could not be reopened. */
function result(record: OutputRecord, sessionId: string, emit: Emit): void {
  const models = Object.values(recordOf(record['modelUsage']));
  const contextWindow = Math.max(0, ...models.map(model => tokenCount(recordOf(model)['contextWindow']) ?? 0));
  if (contextWindow > 0) emit({ type: 'usage', inputTokens: null, outputTokens: null, cacheRead: null, contextWindow });
  const ok = record['is_error'] !== true;
  const cost = record['total_cost_usd'];
  const reason = errorText(record['result'] || record['subtype']);
  const error = ok
    ? null
    : reason.replace(LOGIN_ADVICE, 'Open Claude Code with this login from the New tab menu, and sign in there.');
  emit({ type: 'done', ok, error, ...(sessionId && { sessionId }), costUsd: typeof cost === 'number' ? cost : null });
}

function claudeEvent(record: OutputRecord, emit: Emit): void {
  switch (record['type']) {
    case 'system': {
      const [sessionId, model] = [textOf(record['session_id']), textOf(record['model'])];
      if (record['subtype'] === 'init' && sessionId) emit({ type: 'session', sessionId, ...(model && { model }) });
      return;
    }
    case 'stream_event':
      return streamEvent(recordOf(record['event']), emit);
    case 'assistant':
      return assistantMessage(recordOf(record['message']), emit);
    case 'user': {
      const message = recordOf(record['message']);
      for (const { tool_use_id: id, is_error: failed, content } of blocksOf(message, 'tool_result'))
        emit({ type: 'tool', id: textOf(id), status: failed === true ? 'error' : 'done', output: resultText(content) });
      const output = COMMAND_OUTPUT.exec(textOf(message['content']))?.[1];
      if (output) emit({ type: 'text', delta: output, whole: true });
      return;
    }
  }
}

/** Claude Code takes only the last block for the user's own text, and follows commands and mentions of files only there. */
function claudeContent(plan: TurnPlan): string | object[] {
  const { request, images } = plan;
  const { message } = request;
  const attached = attachedText(plan);
  const files = images?.files.map(({ file }) => file).join('\n');
  const typed = files ? `${message}\n\nAttached images, open them with the Read tool:\n${files}` : message;
  return attached && typed ? [attached, typed].map(text => ({ type: 'text', text })) : attached || typed;
}

export function claudeDriver(plan: TurnPlan): Driver {
  const { cards } = plan;
  return {
    args: claudeArgs(plan),
    drive(turn) {
      let hasText = false;
      let sessionId = '';
      const emit: Emit = event => {
        hasText ||= event.type === 'text';
        if (event.type === 'session') ({ sessionId } = event);
        turn.emit(event);
      };
      turn.readRecords(record => {
        if (record['type'] === 'control_request') return handleControlRequest(turn, record, plan);
        if (record['type'] === 'control_cancel_request') return cards.withdraw(turn, String(record['request_id'] ?? ''));
        if (record['type'] !== 'result') return claudeEvent(record, emit);
        if (isSessionGone(record)) return turn.loseSession();
        // The result of a command such as "/cost" has not come in pieces.
        const answer = hasText || record['is_error'] === true ? '' : textOf(record['result']);
        if (answer) emit({ type: 'text', delta: answer, whole: true });
        result(record, sessionId, emit);
        cards.closePrompts(turn);
        turn.child.stdin.end(); // until then it waits for further messages
      });
      turn.writeRecord({ type: 'user', message: { role: 'user', content: claudeContent(plan) } });
    },
  };
}
