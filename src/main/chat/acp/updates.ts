// Converts an agent's session updates to chat events, except those for tool calls, whose earlier parts have to be remembered.
import type { AgentCommand, TurnEvent } from '../../../contract/chat.js';
import { cut } from '../../../contract/text.js';
import { listOf, recordOf, textOf } from '../../../contract/values.js';
import { tokenCount } from '../readers.js';
import type { OutputRecord } from '../turn.js';

const MAX_PLAN_ENTRIES = 12;
const PLAN_ENTRY_CHARS = 200;
const MAX_AGENT_COMMANDS = 50;
const AGENT_COMMAND_PATTERN = /^[A-Za-z0-9_:.-]{1,64}$/;
const AGENT_COMMAND_DESCRIPTION_CHARS = 200;

export function agentCommands(available: unknown): AgentCommand[] {
  const brief = (text: unknown) => cut(textOf(text), AGENT_COMMAND_DESCRIPTION_CHARS);
  const records = listOf(available).map(recordOf);
  // Gemini CLI lists "memory" without a hint, but also "memory show".
  const takesWords = (command: unknown) => records.some(({ name }) => textOf(name).startsWith(`${textOf(command)} `));
  return records
    .filter(({ name }) => AGENT_COMMAND_PATTERN.test(textOf(name)))
    .slice(0, MAX_AGENT_COMMANDS)
    .map(({ name, description, input }) => {
      const { hint = takesWords(name) ? '' : null } = recordOf(input);
      return { name: textOf(name), description: brief(description), hint: typeof hint === 'string' ? brief(hint) : null };
    });
}

function planText(entries: unknown[]): string {
  const steps = entries
    .slice(0, MAX_PLAN_ENTRIES)
    .map(recordOf)
    .map(
      ({ content, status }, index) =>
        `${index + 1}. ${cut(textOf(content), PLAN_ENTRY_CHARS)}${status === 'completed' ? ' (done)' : ''}`,
    );
  return `Plan:\n${steps.join('\n')}`;
}

export function updateEvent({ sessionUpdate, content, entries, used, size }: OutputRecord): TurnEvent | null {
  switch (sessionUpdate) {
    case 'agent_message_chunk': {
      const { type, text } = recordOf(content);
      // Qwen Code sends empty texts between its tool calls. Each would become a block of the reply.
      return type === 'text' && textOf(text) ? { type: 'text', delta: textOf(text) } : null;
    }
    case 'agent_thought_chunk':
      return { type: 'thinking' };
    case 'plan':
      return Array.isArray(entries) ? { type: 'notice', text: planText(entries) } : null;
    case 'usage_update':
      if (typeof used !== 'number') return null;
      return { type: 'usage', inputTokens: used, outputTokens: null, cacheRead: null, contextWindow: tokenCount(size) };
    default:
      return null;
  }
}
