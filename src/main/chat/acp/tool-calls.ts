// The tool calls of one turn. Agents describe a call in several parts, by updates and the permission request. The parts are
// joined by the call's id.
import type { ToolStatus } from '../../../contract/chat.js';
import { cut } from '../../../contract/text.js';
import { isRecord, listOf, parseRecord, recordOf, textOf } from '../../../contract/values.js';
import { Signal, within } from '../../../system/signal.js';
import type { PermissionResult } from '../cards.js';
import type { TurnPlan } from '../driver.js';
import { TOOL_OUTPUT_CHARS } from '../readers.js';
import type { ChatTurn, OutputRecord } from '../turn.js';
import type { RequestId } from './connection.js';
import { bridgeTool, permissionOutcome, permissionPolicy, toolName } from './permissions.js';

/** How long a card waits for the input of its call, which OpenCode may send just after the request. */
const INPUT_WAIT_MS = 2000;

const isEmpty = (value: unknown) => (isRecord(value) || Array.isArray(value)) && Object.keys(value).length === 0;
const idOf = (call: OutputRecord) => String(call['toolCallId'] ?? '');

function statusOf({ status }: OutputRecord): ToolStatus {
  if (status === 'failed') return 'error';
  return status === 'completed' ? 'done' : 'running';
}

function contentOf({ content }: OutputRecord): string {
  const pieces = listOf(content)
    .map(recordOf)
    .map(item => {
      if (item['type'] === 'diff') return `Changed ${textOf(item['path'])}`;
      return item['type'] === 'content' ? textOf(recordOf(item['content'])['text']) : '';
    });
  return pieces.filter(Boolean).join('\n');
}

export function createToolCalls(turn: ChatTurn, { tools, cards }: TurnPlan, onRefused: () => void) {
  const calls = new Map<string, OutputRecord>();
  /** The name on each row of the timeline, by the call's id. */
  const rowNames = new Map<string, string>();
  const updated = new Signal<[id: string]>();

  /** Empty fields do not replace known values. */
  function remember(told: OutputRecord): OutputRecord {
    const call = { ...calls.get(idOf(told)) };
    for (const member of ['toolCallId', 'name', 'title', 'kind', 'locations', 'rawInput', '_meta']) {
      const value = told[member];
      if (value && !(isEmpty(value) && member in call)) call[member] = value;
    }
    if (idOf(told)) calls.set(idOf(told), call);
    return call;
  }

  /** A row keeps its name when the agent changes the title, unless the call turns out to be one of the bridge's tools. */
  function showRow(call: OutputRecord, state: { status: ToolStatus; output?: string }): void {
    const id = idOf(call);
    const bridged = bridgeTool(call, tools);
    const name = (!bridged && rowNames.get(id)) || toolName(call, tools);
    rowNames.set(id, name);
    turn.emit({ type: 'tool', id, name, input: bridged ? bridged.input : call['rawInput'], ...state });
  }

  async function withInput(call: OutputRecord): Promise<OutputRecord> {
    const id = idOf(call);
    let stopListening = () => {};
    const update = new Promise<void>(resolve => {
      stopListening = updated.on(updatedId => {
        if (updatedId === id) resolve();
      });
    });
    await within(INPUT_WAIT_MS, update, undefined);
    stopListening();
    return calls.get(id) ?? call;
  }

  return {
    /** Handles "tool_call" and "tool_call_update". */
    onUpdate(update: OutputRecord): void {
      const call = remember(update);
      const status = statusOf(update);
      if (update['sessionUpdate'] === 'tool_call') showRow(call, { status });
      else if (status !== 'running') showRow(call, { status, output: cut(contentOf(update), TOOL_OUTPUT_CHARS) });
      updated.emit(idOf(call));
    },

    async onPermission(id: RequestId, { toolCall, options }: OutputRecord, answer: (result: object) => void): Promise<void> {
      function decide(decision?: PermissionResult['behavior']): void {
        if (decision === 'deny') onRefused();
        answer({ outcome: permissionOutcome(options, decision) });
      }
      const policyOf = (call: OutputRecord) => permissionPolicy(call, turn.request.access, tools);
      let call = remember(recordOf(toolCall));
      if (policyOf(call) === 'ask' && rowNames.has(idOf(call)) && isEmpty(call['rawInput'])) call = await withInput(call);
      if (turn.isOver) return decide();
      if (rowNames.has(idOf(call))) showRow(call, { status: 'running' });

      const policy = policyOf(call);
      if (policy !== 'ask') return decide(policy);
      const bridged = bridgeTool(call, tools);
      const paths = listOf(call['locations']).map(location => textOf(recordOf(location)['path']));
      // Gemini CLI sends no input. The arguments are in the title, which the card's description may cut off, and in older versions
      // in the request's text.
      const text = call['rawInput'] ? '' : contentOf(recordOf(toolCall));
      const told = parseRecord(text) ?? { call: call['title'] };
      const input = call['rawInput'] ? (bridged?.input ?? recordOf(call['rawInput'])) : told;
      cards.askPermission(turn, {
        requestId: `acp-${id}`,
        tool: toolName(call, tools),
        input,
        description: `${turn.name}: ${textOf(call['title']) || textOf(call['kind']) || 'tool'} ${text}`.trimEnd(),
        target: bridged ? '' : (paths.find(Boolean) ?? ''),
        reply: result => decide(result?.behavior),
      });
    },
  };
}
