import type { Readable } from 'node:stream';

export interface LineReader {
  /** Gets each line without its line feed. What stands after the last line feed comes when the stream ends. */
  onLine(line: string): void;
  maxChars: number;
  /** A line has grown past `maxChars` and has not ended. Nothing more is read. */
  onOverflow(): void;
}

/** Reads a stream as lines of UTF-8, wherever its chunks happen to break. */
export function readLines(stream: Readable, { onLine, maxChars, onOverflow }: LineReader): void {
  let unfinished = '';

  function read(chunk: string): void {
    // Only the chunk is searched, so that a long line is not scanned again with each piece of it.
    const lines = chunk.split('\n');
    lines[0] = unfinished + lines[0];
    unfinished = lines.pop()!;
    if (unfinished.length > maxChars) {
      unfinished = '';
      stream.off('data', read); // it keeps flowing, so that the writer does not block
      return onOverflow();
    }
    for (const line of lines) onLine(line);
  }

  stream.setEncoding('utf8').on('data', read);
  stream.on('end', () => {
    if (unfinished) onLine(unfinished);
  });
}
