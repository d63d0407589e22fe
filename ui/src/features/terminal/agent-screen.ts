// Reads from an agent's terminal whether it asks something, and pastes text where the user writes to it.
import type { Terminal } from '@xterm/xterm';
import { paste } from './clipboard.js';

/** On a busy machine, a program may take this long to show what was pasted. */
const ECHO_LIMIT_MS = 5000;
/** Enough of a text to recognise it, and less than a row. */
const KNOWN_BY_CHARS = 24;
/** A pasted text may push the rows above it out of sight. */
const ROWS_ABOVE = 200;

/** Agents mark the row where the next key goes: the start of the message, or one of the answers to choose from. */
const MARKED_ROW = /^[\s│┃]*[❯›>●](\s|$)/;
const MARKED_ANSWER = /^[\s│┃]*[❯›>●]\s*\d+\./;

function rowsOf({ buffer: { active }, rows }: Terminal, above: number): string[] {
  const first = Math.max(0, active.baseY - above);
  const count = active.baseY + rows - first;
  return Array.from({ length: count }, (_, row) => active.getLine(first + row)?.translateToString(true) ?? '');
}

/** Whether the agent shows a list of answers to choose from. Some agents would take a pasted text for an answer. */
export function hasOpenQuestion(terminal: Terminal): boolean {
  const marked = rowsOf(terminal, 0).findLast(row => MARKED_ROW.test(row));
  return marked !== undefined && MARKED_ANSWER.test(marked);
}

/** Programs draw frames around a text and break its lines anywhere, so only letters and digits are compared. */
const lettersOf = (text: string): string => text.replace(/[^\p{L}\p{N}]+/gu, '');

/** How often the terminal shows the text's beginning or end, or the note "[Pasted ...]" that agents show for a long one. */
function timesShown(terminal: Terminal, text: string): number {
  const shown = lettersOf(rowsOf(terminal, ROWS_ABOVE).join(''));
  const letters = lettersOf(text);
  const marks = [letters.slice(0, KNOWN_BY_CHARS), letters.slice(-KNOWN_BY_CHARS), 'Pasted'];
  return marks.reduce((sum, mark) => sum + shown.split(mark).length - 1, 0);
}

/**
 * Pastes a text, and resolves to whether the program has accepted it. A program that asks something ignores it. One that does not
 * support pasting would take each character for a key, and a digit for its answer.
 */
export function pasteText(terminal: Terminal, text: string): Promise<boolean> {
  if (!terminal.modes.bracketedPasteMode) return Promise.resolve(false);
  const before = timesShown(terminal, text);
  return new Promise(resolve => {
    function end(isTaken: boolean): void {
      clearTimeout(limit);
      output.dispose();
      resolve(isTaken);
    }
    const output = terminal.onWriteParsed(() => timesShown(terminal, text) > before && end(true));
    const limit = setTimeout(() => end(false), ECHO_LIMIT_MS);
    paste(terminal, text);
  });
}
