// What a terminal shows, as plain text for other people and agents.
import type { Terminal } from '@xterm/xterm';
import { cutStart } from '#contract/text.js';

const LAST_ROWS = 200;

export interface TerminalOutput {
  text: string;
  lines: number;
  /** The user selected it. */
  selection: boolean;
}

export const lineCount = (text: string): number => text.split('\n').length;

/** The widget has already removed control characters. What remains are Windows line ends and the blanks that pad a row. */
const cleanTerminalText = (text: string): string =>
  text
    .replaceAll('\u00a0', ' ')
    .split('\n')
    .map(line => line.trimEnd())
    .join('\n');

/** The selection, else the last rows; undefined when all of it is blank. */
export function readTerminal(widget: Pick<Terminal, 'getSelection' | 'buffer'>): TerminalOutput | undefined {
  const selected = cleanTerminalText(widget.getSelection()).trimEnd();
  if (selected) return { text: selected, lines: lineCount(selected), selection: true };
  const { active } = widget.buffer;
  const rows = Array.from({ length: active.length }, (_, row) => active.getLine(row)?.translateToString(true) ?? '');
  const kept = rows.slice(0, rows.findLastIndex(row => row.trim() !== '') + 1).slice(-LAST_ROWS);
  return kept.length > 0 ? { text: cleanTerminalText(kept.join('\n')), lines: kept.length, selection: false } : undefined;
}

/** The end of a text. A first line that was cut is left out, unless it is more than a tenth of the text. */
export function tailText(text: string, max: number): string {
  if (text.length <= max) return text;
  const tail = cutStart(text, max);
  const lineEnd = tail.indexOf('\n');
  return lineEnd >= 0 && lineEnd < max / 10 ? tail.slice(lineEnd + 1) : tail;
}

/** A Markdown code block that no backticks in the text can end. */
export function fenceText(text: string): string {
  const longest = Math.max(2, ...(text.match(/`{3,}/g) ?? []).map(run => run.length));
  const fence = '`'.repeat(longest + 1);
  return `${fence}text\n${text}\n${fence}`;
}
