import type { Readable } from 'node:stream';

export interface LineReader {
  /** Called with each line, without its line feed. Text after the last line feed counts as a line when the stream ends. */
  onLine(line: string): void;
  maxChars: number;
  /** Called when a line without an end is longer than `maxChars`. Nothing more is read. */
  onOverflow(): void;
}

/** Reads a stream as lines of UTF-8, wherever its chunks happen to break. */
export function readLines(stream: Readable, { onLine, maxChars, onOverflow }: LineReader): void {
  let unfinished = '';

  function read(chunk: string): void {
    // Only the new chunk is searched, so that a long line is not scanned again and again.
    const lines = chunk.split('\n');
    lines[0] = unfinished + lines[0];
    unfinished = lines.pop()!;
    if (unfinished.length > maxChars) {
      unfinished = '';
      stream.off('data', read); // the stream keeps flowing, so that the writer does not block
      return onOverflow();
    }
    for (const line of lines) onLine(line);
  }

  stream.setEncoding('utf8').on('data', read);
  stream.on('end', () => {
    if (unfinished) onLine(unfinished);
  });
}
