// Reads Protocol Buffers messages without a published schema, by their field numbers. Nothing here throws.

const VARINT = 0;
const LENGTH_DELIMITED = 2;
/** By wire type: 64 and 32 bits. */
const FIXED_BYTES: Record<number, number> = { 1: 8, 5: 4 };
const MAX_VARINT_BYTES = 10;

type FieldValue = number | Uint8Array;

/** Exact up to 2^53, which is enough for counters and seconds. */
function readVarint(bytes: Uint8Array, start: number): { value: number; end: number } | null {
  let value = 0;
  for (let place = 0; place < MAX_VARINT_BYTES && start + place < bytes.length; place++) {
    const byte = bytes[start + place]!;
    value += (byte & 0x7f) * 128 ** place;
    if (byte < 0x80) return { value, end: start + place + 1 };
  }
  return null;
}

/** The top-level fields in their order in the message, without those of fixed size; null for a malformed message. */
export function readFields(bytes: Uint8Array): { field: number; value: FieldValue }[] | null {
  const fields: { field: number; value: FieldValue }[] = [];
  for (let at = 0; at < bytes.length;) {
    const key = readVarint(bytes, at);
    if (!key || key.value < 8) return null;
    const field = Math.floor(key.value / 8);
    const wireType = key.value % 8;
    const fixed = FIXED_BYTES[wireType];
    const next = readVarint(bytes, key.end);
    if (fixed) {
      at = key.end + fixed;
    } else if (next && wireType === VARINT) {
      at = next.end;
      fields.push({ field, value: next.value });
    } else if (next && wireType === LENGTH_DELIMITED) {
      at = next.end + next.value;
      fields.push({ field, value: bytes.subarray(next.end, at) });
    } else {
      return null;
    }
    if (at > bytes.length) return null;
  }
  return fields;
}

/** Follows a path of field numbers into the message, using the first field with each number. */
export function getPath(message: unknown, path: readonly number[]): FieldValue | undefined {
  let value: FieldValue | undefined = message instanceof Uint8Array ? message : undefined;
  for (const number of path) {
    if (!(value instanceof Uint8Array)) return undefined;
    value = readFields(value)?.find(({ field }) => field === number)?.value;
  }
  return value;
}

/** The number in a field; 0 if there is none. */
export function numberAt(message: unknown, field: number): number {
  const value = getPath(message, [field]);
  return typeof value === 'number' ? value : 0;
}

/** The time in a Timestamp message, which has seconds in field 1 and nanoseconds in field 2. */
export function timestampMs(message: unknown): number | null {
  const seconds = numberAt(message, 1);
  return seconds > 0 ? seconds * 1000 + Math.floor(numberAt(message, 2) / 1e6) : null;
}
