// The basic parts of the bridge's HTTP side: who may call, which agent calls, and how JSON is read and sent.
import { timingSafeEqual } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import {
  ACCESS_HEADER,
  CHAT_ORIGIN,
  HOST,
  LEAN_TOOLSET,
  MIN_TOOLSET,
  ORIGIN_HEADER,
  READ_ACCESS,
  RESULTS_HEADER,
  STRUCTURED_RESULTS,
  TERMINAL_HEADER,
  TOOLSET_PARAM,
} from './info.js';
import type { BridgeCaller } from './runs.js';

const MAX_BODY_BYTES = 1024 * 1024;
const BEARER = 'Bearer ';
/** A tool that does not replace the variable in its configuration sends the variable's name. */
const TERMINAL_PATTERN = /^[0-9a-f-]{36}$/;

/** Keeps web pages out, also one whose host name leads to this machine, and one that has got hold of the token. */
export function authorized(request: IncomingMessage, port: number, token: string): boolean {
  const { host, origin, authorization = '' } = request.headers;
  if (host !== `${HOST}:${port}` && host !== `localhost:${port}`) return false;
  if (origin) return false;
  const presented = Buffer.from(authorization.startsWith(BEARER) ? authorization.slice(BEARER.length) : '');
  const expected = Buffer.from(token);
  return presented.length === expected.length && timingSafeEqual(presented, expected);
}

export function requestCaller(request: IncomingMessage, url: URL): BridgeCaller {
  const toolset = url.searchParams.get(TOOLSET_PARAM);
  return {
    origin: request.headers[ORIGIN_HEADER] === CHAT_ORIGIN ? 'chat' : 'agent',
    readOnly: request.headers[ACCESS_HEADER] === READ_ACCESS,
    terminal: TERMINAL_PATTERN.exec(String(request.headers[TERMINAL_HEADER]))?.[0],
    needsStructuredResults: request.headers[RESULTS_HEADER] === STRUCTURED_RESULTS,
    toolset: toolset === LEAN_TOOLSET || toolset === MIN_TOOLSET ? toolset : '',
    hasGone: () => request.socket.destroyed,
  };
}

/** Undefined for an empty body. One that is too long ends the connection. */
export async function readJson(request: IncomingMessage): Promise<unknown> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size > MAX_BODY_BYTES) {
      request.socket.destroy();
      throw new Error('Request body too large');
    }
    chunks.push(chunk);
  }
  if (size === 0) return undefined;
  try {
    return JSON.parse(Buffer.concat(chunks).toString()) as unknown;
  } catch {
    throw new Error('Invalid JSON');
  }
}

export function sendJson(response: ServerResponse, status: number, body: unknown): void {
  response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(body));
}
