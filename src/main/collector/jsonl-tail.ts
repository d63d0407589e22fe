// Reads files of JSON lines to which other programs append. They can have hundreds of megabytes, so none is read as a whole.
import { open } from 'node:fs/promises';
import { parseRecord } from '../../contract/values.js';
import type { JsonRecord } from './sources/values.js';

const LINE_FEED = 10;
const CHUNK_BYTES = 1024 * 1024;
/** A longer line is taken for damage and skipped. */
const MAX_LINE_BYTES = 64 * 1024 * 1024;

/** Skips lines that are not JSON objects, including a line that was cut at either end. */
function recordsIn(bytes: Buffer): JsonRecord[] {
  const records: JsonRecord[] = [];
  for (let start = 0; start < bytes.length;) {
    const feed = bytes.indexOf(LINE_FEED, start);
    const end = feed < 0 ? bytes.length : feed;
    const record = parseRecord(bytes.toString('utf8', start, end));
    if (record) records.push(record);
    start = end + 1;
  }
  return records;
}

/**
 * Returns the complete lines from an offset on, in chunks, each with the offset after it. A last line without its line feed is
 * still being written, and is left for later. If the file cannot be read, there are no further chunks.
 */
export async function* readNewRecords(path: string, offset: number): AsyncGenerator<{ records: JsonRecord[]; offset: number }> {
  const file = await open(path).catch(() => null);
  if (!file) return;
  try {
    let buffer = Buffer.allocUnsafe(CHUNK_BYTES);
    for (;;) {
      const { bytesRead } = await file.read(buffer, 0, buffer.length, offset).catch(() => ({ bytesRead: 0 }));
      const length = buffer.subarray(0, bytesRead).lastIndexOf(LINE_FEED) + 1;
      if (length > 0) {
        offset += length;
        yield { records: recordsIn(buffer.subarray(0, length)), offset };
        if (buffer.length > CHUNK_BYTES) buffer = Buffer.allocUnsafe(CHUNK_BYTES);
      } else if (bytesRead < buffer.length) {
        return;
      } else if (buffer.length < MAX_LINE_BYTES) {
        buffer = Buffer.allocUnsafe(buffer.length * 4);
      } else {
        offset += bytesRead;
        yield { records: [], offset };
      }
    }
  } finally {
    await file.close();
  }
}

/** The records in the first or last bytes of a file; none if it cannot be read. */
export async function readRecordsAt(path: string, place: 'start' | 'end', bytes: number): Promise<JsonRecord[]> {
  const file = await open(path).catch(() => null);
  if (!file) return [];
  try {
    const position = place === 'start' ? 0 : Math.max(0, (await file.stat()).size - bytes);
    const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(bytes), 0, bytes, position);
    return recordsIn(buffer.subarray(0, bytesRead));
  } catch {
    return [];
  } finally {
    await file.close();
  }
}
