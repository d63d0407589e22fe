// Claude Code asks before each use of a tool that its start arguments neither allow nor deny.
import { BRIDGE_TOOL_PREFIX } from '../../contract/chat.js';
import { recordOf, textOf } from '../../contract/values.js';
import { namedRecord, summarize } from '../bridge-tools/summary.js';
import { DECLINED_MESSAGE, type CardRequest, type PermissionResult } from './cards.js';
import type { TurnPlan } from './driver.js';
import { questionsOf } from './questions.js';
import type { ChatTurn, OutputRecord } from './turn.js';

const QUESTION_TOOL = 'AskUserQuestion';
/** Claude Code's own tools that need a card. */
export const CLAUDE_ASKED_TOOLS = ['Read', 'Glob', 'Grep', 'WebFetch', 'WebSearch'];
const UNAVAILABLE_MESSAGE = 'This tool is not available in the Quorvel chat.';

/**
 * Checks the cases in a fixed order and denies whatever matches none. A request is either answered
 * at once or handed to a card, which gets `reply` to answer it later.
 */
export function handleControlRequest(turn: ChatTurn, message: OutputRecord, { cards, images }: TurnPlan): void {
  const requestId = String(message['request_id'] ?? '');
  const request = recordOf(message['request']);
  // The id is sent back so that Claude Code can match the answer to its request.
  const respond = (subtype: string, outcome: object) =>
    turn.writeRecord({ type: 'control_response', response: { subtype, request_id: requestId, ...outcome } });
  if (request['subtype'] !== 'can_use_tool') return respond('error', { error: 'Unsupported request.' });

  // With null nothing is written, so the request gets no answer from here.
  function reply(response: PermissionResult | null): void {
    if (response) respond('success', { response });
  }
  const tool = textOf(request['tool_name']);
  const input = recordOf(request['input']);
  const ask = (shown: Partial<CardRequest>) => cards.askPermission(turn, { requestId, tool, input, reply, ...shown });

  if (tool === QUESTION_TOOL) {
    const questions = questionsOf(input);
    // A card without a question could not be answered, so the tool is declined at once.
    return questions.length > 0 ? ask({ questions }) : reply({ behavior: 'deny', message: DECLINED_MESSAGE });
  }
  // The user has attached this picture for the agent.
  if (tool === 'Read' && images?.files.some(({ file }) => file === input['file_path']))
    return reply({ behavior: 'allow', updatedInput: input });
  // `Read` is in this list too, so the check for attached images has to come first, or the user
  // would be asked about their own picture.
  if (CLAUDE_ASKED_TOOLS.includes(tool))
    return ask({ description: textOf(request['description']) || textOf(request['display_name']) });
  // With any other access, the start arguments already allow the whole bridge, and a request that
  // comes anyway is denied below.
  if (tool.startsWith(BRIDGE_TOOL_PREFIX) && turn.request.access === 'ask')
    return ask({ description: summarize(tool.slice(BRIDGE_TOOL_PREFIX.length), input, true), record: namedRecord(input) });
  reply({ behavior: 'deny', message: UNAVAILABLE_MESSAGE });
}
