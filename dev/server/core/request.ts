/*
 * Collects the whole body of an incoming message and turns it into one plain value, with the body
 * parsed by its content type. A body that cannot be read does not throw: the reason lands in
 * `problem`, and `body` and `upload` keep their empty defaults. The path stays encoded here, and
 * the router applies `decoded` to its text segments after matching.
 */
import type { IncomingHttpHeaders, IncomingMessage } from 'node:http';
import { isFields } from './input.js';

export interface Upload {
  field: string;
  name: string;
  type: string;
  bytes: Buffer;
}

/** A request that has arrived completely. */
export interface Received {
  method: string;
  /** As received, with the query. */
  address: string;
  path: string;
  /**
   * A list of pairs, not an object, so a name that occurs twice keeps both values in their order.
   */
  query: [string, string][];
  headers: IncomingHttpHeaders;
  bytes: Buffer;
  /** The fields of a JSON or form body. */
  body: Record<string, unknown>;
  upload: Upload | null;
  /** Why the body could not be read. */
  problem: string | null;
}

export async function receive(message: IncomingMessage): Promise<Received> {
  const address = message.url ?? '/';
  const mark = address.indexOf('?');
  const chunks: Buffer[] = [];
  for await (const chunk of message) chunks.push(chunk as Buffer);
  const bytes = Buffer.concat(chunks);
  return {
    method: message.method ?? 'GET',
    address,
    path: mark < 0 ? address : address.slice(0, mark),
    query: mark < 0 ? [] : [...new URLSearchParams(address.slice(mark))],
    headers: message.headers,
    bytes,
    body: {},
    upload: null,
    problem: null,
    ...(await readBody(message.headers['content-type'] ?? '', bytes)),
  };
}

/** Decodes a part of a path or a cookie. A text that is not encoded is returned as it is. */
export function decoded(value: string): string {
  try {
    return decodeURIComponent(value);
  } catch {
    // A stray percent sign, as in "50%", makes decodeURIComponent throw.
    return value;
  }
}

async function readBody(type: string, bytes: Buffer): Promise<Partial<Received>> {
  // An empty body is no problem, whatever its type: the defaults of `receive` stand.
  if (bytes.length === 0) return {};
  if (type.startsWith('application/json')) return readJson(bytes.toString());
  if (type.startsWith('application/x-www-form-urlencoded')) {
    // All values are strings here, and of a repeated field the last one wins.
    return { body: Object.fromEntries(new URLSearchParams(bytes.toString())) };
  }
  if (type.startsWith('multipart/form-data')) return readUpload(type, bytes);
  return { problem: `A body of type "${type}" is not read.` };
}

function readJson(text: string): Partial<Received> {
  try {
    const value: unknown = JSON.parse(text);
    return isFields(value) ? { body: value } : { problem: 'The body must be a JSON object.' };
  } catch {
    return { problem: 'The body is not JSON.' };
  }
}

async function readUpload(type: string, bytes: Buffer): Promise<Partial<Received>> {
  try {
    // Response does the multipart parsing. It needs the full content type, since the boundary
    // between the parts is named there.
    const parts = [...(await new Response(new Uint8Array(bytes), { headers: { 'content-type': type } }).formData())];
    const [field, file] = parts[0] ?? [];
    // A plain text field arrives as a string, not a Blob, and is refused like a second part.
    if (parts.length !== 1 || field === undefined || !(file instanceof Blob)) return { problem: 'Send exactly one file.' };
    return { upload: { field, name: file.name, type: file.type, bytes: Buffer.from(await file.arrayBuffer()) } };
  } catch {
    return { problem: 'The upload could not be read.' };
  }
}
