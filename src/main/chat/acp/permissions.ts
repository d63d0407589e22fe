// What an agent may do in a chat: use the bridge and read code, nothing else.
import { BRIDGE_TOOL_PREFIX, type ChatAccess } from '../../../contract/chat.js';
import { listOf, recordOf, textOf } from '../../../contract/values.js';
import type { EffectiveToolCall } from '../../bridge/bridge.js';
import type { PermissionResult } from '../cards.js';
import type { BridgeTools } from '../driver.js';
import type { OutputRecord } from '../turn.js';

export const BRIDGE_NAME = 'quorvel';
const MAX_TOOL_NAME_CHARS = 80;
const ASK_KINDS = ['read', 'search', 'fetch'];
const ALLOW_KINDS = ['think'];
/** Calls of these kinds never belong to the bridge, whatever their title says: for a command, the model writes the title. */
const LOCAL_KINDS = ['execute', 'edit', 'delete', 'move'];
/** Qwen Code's own question to the user. It asks for a permission of the kind "think", and there is no way to return the answer. */
const QUESTION_TOOL = 'ask_user_question';
/** "quorvel_get_task" or "get_task (quorvel MCP Server)" at the beginning of a title. */
const TOOL_REFERENCE = /^(?:(?:mcp_{1,2})?quorvel_{1,2}([a-z_]+)(?:$|[:( ])|([a-z_]+) \(quorvel(?: MCP Server)?\))/;

/** Qwen Code has the tool's name only in the additional fields. */
const ownName = (call: OutputRecord) => textOf(call['name']) || textOf(recordOf(call['_meta'])['toolName']);

/** Gemini CLI has the name only in the call's id, such as "read_file__17". It is only shown, and decides nothing. */
const nameInId = (call: OutputRecord) => /^(?:mcp_)?([a-z_]+?)__/.exec(textOf(call['toolCallId']))?.[1];

function referredTo(label: string): string {
  const [, afterServer, beforeServer] = TOOL_REFERENCE.exec(label) ?? [];
  return afterServer ?? beforeServer ?? '';
}

/** The title is used only if nothing else names the tool. */
function claimedName(call: OutputRecord): string {
  const meta = recordOf(call['_meta']);
  const { server_name: server, tool_name: tool } = recordOf(recordOf(meta['gemini-cli'])['mcp']);
  if (server) return server === BRIDGE_NAME ? textOf(tool) : '';
  if (meta['toolName']) return referredTo(textOf(meta['toolName']));
  const name = textOf(call['name']);
  if (name) return referredTo(name) || name;
  // A call with locations is about files, so its title may be the name of a file.
  return listOf(call['locations']).length > 0 ? '' : referredTo(textOf(call['title']));
}

/** Null if the call is not one of the bridge's tools. */
export function bridgeTool(call: OutputRecord, tools: BridgeTools): EffectiveToolCall | null {
  if (LOCAL_KINDS.includes(textOf(call['kind']))) return null;
  const effective = tools.unwrapToolCall(claimedName(call), call['rawInput']);
  return effective.kind ? effective : null;
}

/** The name under which the chat shows and remembers a call. It is the same with every agent for a tool of the bridge. */
export function toolName(call: OutputRecord, tools: BridgeTools): string {
  const bridged = bridgeTool(call, tools);
  if (bridged) return BRIDGE_TOOL_PREFIX + bridged.name;
  return (ownName(call) || nameInId(call) || textOf(call['title']) || textOf(call['kind']) || 'tool').slice(
    0,
    MAX_TOOL_NAME_CHARS,
  );
}

/** In a read-only chat, the bridge itself refuses changes. */
export function permissionPolicy(call: OutputRecord, access: ChatAccess, tools: BridgeTools): 'allow' | 'ask' | 'deny' {
  const bridged = bridgeTool(call, tools);
  if (bridged) return bridged.kind === 'read' || access !== 'ask' ? 'allow' : 'ask';
  const kind = textOf(call['kind']);
  if (ALLOW_KINDS.includes(kind)) return ownName(call) === QUESTION_TOOL ? 'deny' : 'allow';
  return ASK_KINDS.includes(kind) ? 'ask' : 'deny';
}

/** "Always" is sent as "once", too: the agent's own "always" would apply to a whole server, or outlive the chat. */
export function permissionOutcome(options: unknown, decision: PermissionResult['behavior'] | undefined): object {
  const offered = (kind: string) =>
    listOf(options)
      .map(recordOf)
      .find(option => option['kind'] === kind);
  const verb = decision === 'allow' ? 'allow' : 'reject';
  const chosen = decision && (offered(`${verb}_once`) ?? offered(`${verb}_always`));
  return chosen ? { outcome: 'selected', optionId: String(chosen['optionId']) } : { outcome: 'cancelled' };
}
