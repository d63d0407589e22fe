// Reads parts of the agent tools' output.
import { cut } from '../../contract/text.js';
import { recordOf, textOf } from '../../contract/values.js';

export const TOOL_OUTPUT_CHARS = 1500;

/** A tool's result can be a text or a list of parts. */
export function resultText(content: unknown): string {
  const text = Array.isArray(content) ? content.map(part => textOf(recordOf(part)['text'])).join('\n') : String(content ?? '');
  return cut(text, TOOL_OUTPUT_CHARS);
}

/** Codex and Gemini CLI often pass on the provider's error as JSON text. */
export function errorText(error: unknown): string {
  const text = textOf(error) || textOf(recordOf(error)['message']) || 'The agent stopped with an error.';
  try {
    const body = recordOf(JSON.parse(text));
    return textOf(recordOf(body['error'])['message']) || textOf(body['message']) || text;
  } catch {
    return text;
  }
}

/** Null when it was not reported. The page then keeps the last value instead of showing 0. */
export const tokenCount = (count: unknown): number | null => (typeof count === 'number' && Number.isFinite(count) ? count : null);
