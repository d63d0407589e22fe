// Reads git's unified diff text. The parsers on npm fail for file names with spaces or quotes.
import type { ChangeData, DiffType } from 'react-diff-view';

export type DiffLine = ChangeData & {
  /** This is the last line of its file, without a line feed at its end. */
  noNewline?: true;
};

export interface DiffHunk {
  /** The hunk's header, such as "@@ -1,3 +1,4 @@ function main() {". */
  content: string;
  oldStart: number;
  oldLines: number;
  newStart: number;
  newLines: number;
  changes: DiffLine[];
}

export interface ParsedFile {
  type: DiffType;
  /** The new path, if the file was renamed or copied. */
  path: string;
  binary: boolean;
  hunks: DiffHunk[];
}

const FILE_START = 'diff --git ';
const HUNK_HEADER = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/;
const ESCAPED: Record<string, string> = { a: '\x07', b: '\b', f: '\f', n: '\n', r: '\r', t: '\t', v: '\v' };

/** Git writes an unusual name in double quotes, with C escapes and with some bytes as octal numbers. */
function unquoted(name: string): string {
  if (!name.startsWith('"')) return name;
  return name.slice(1, -1).replace(/((?:\\[0-7]{3})+)|\\(.)/g, (_, octals: string | undefined, letter: string) => {
    if (!octals) return ESCAPED[letter] ?? letter;
    const bytes = octals.match(/\d+/g)!.map(octal => parseInt(octal, 8));
    return new TextDecoder().decode(Uint8Array.from(bytes));
  });
}

/** "a/x b/x" contains the same path twice, so the second half is the path, even with spaces. A rename has a line of its own. */
const pathOf = (names: string): string => unquoted(names.slice((names.length + 1) / 2)).slice('b/'.length);

function readHeader(file: ParsedFile, line: string): void {
  const [, moved, newPath] = /^(rename|copy) to (.*)$/s.exec(line) ?? [];
  if (newPath) Object.assign(file, { type: moved, path: unquoted(newPath) });
  else if (line.startsWith('new file mode')) file.type = 'add';
  else if (line.startsWith('deleted file mode')) file.type = 'delete';
  else if (line.startsWith('Binary files ')) file.binary = true;
}

/** Reads the hunk whose header is at `start`, and returns the position after it. */
function readHunk(file: ParsedFile, lines: string[], start: number): number {
  const content = lines[start]!;
  const numbers = HUNK_HEADER.exec(content)!.slice(1);
  const [oldStart = 0, oldLines = 0, newStart = 0, newLines = 0] = numbers.map(number => Number(number ?? 1));
  const changes: DiffLine[] = [];
  let [oldLineNumber, newLineNumber] = [oldStart, newStart];
  let at = start + 1;
  for (; at < lines.length; at++) {
    const [marker, text] = [lines[at]!.charAt(0), lines[at]!.slice(1)];
    if (marker === '+') changes.push({ type: 'insert', isInsert: true, content: text, lineNumber: newLineNumber++ });
    else if (marker === '-') changes.push({ type: 'delete', isDelete: true, content: text, lineNumber: oldLineNumber++ });
    // With the setting diff.suppressBlankEmpty, an empty line has no leading space.
    else if (marker === ' ' || marker === '')
      changes.push({
        type: 'normal',
        isNormal: true,
        content: text,
        oldLineNumber: oldLineNumber++,
        newLineNumber: newLineNumber++,
      });
    else if (marker === '\\' && changes.length > 0) changes.at(-1)!.noNewline = true;
    else break;
  }
  file.hunks.push({ content, oldStart, oldLines, newStart, newLines, changes });
  return at;
}

/** Never fails. Skips everything that is not part of a diff. */
export function parseDiffByPath(text: string): Map<string, ParsedFile> {
  const lines = text.replace(/\n$/, '').split('\n');
  const sections: ParsedFile[] = [];
  for (let at = 0; at < lines.length;) {
    const [line, file] = [lines[at]!, sections.at(-1)];
    if (file && HUNK_HEADER.test(line)) {
      at = readHunk(file, lines, at);
      continue;
    }
    if (line.startsWith(FILE_START))
      sections.push({ type: 'modify', path: pathOf(line.slice(FILE_START.length)), binary: false, hunks: [] });
    else if (file) readHeader(file, line);
    at++;
  }

  const files = new Map<string, ParsedFile>();
  for (const file of sections) {
    // A file that was replaced by a link, or the reverse, is listed as a deletion and an addition.
    const before = files.get(file.path);
    files.set(file.path, before ? { ...file, type: 'modify', hunks: [...before.hunks, ...file.hunks] } : file);
  }
  return files;
}

/** The line number in a review note: the present one, or the earlier one of a deleted line. */
export const reviewLineOf = (line: ChangeData): number => (line.type === 'normal' ? line.newLineNumber : line.lineNumber);
